// Cancels every stage at every place, then goes on with what is left
#include "tests/tessellation/shapes.h"
#include <shapekernel/shapekernel.h>
#include <iostream>
#include <atomic>
using namespace pxg::geometry;
struct R : ProgressReporter { long left, asked=0; std::thread::id me=std::this_thread::get_id(); int wrong=0; int depth=0; R(long n):left(n){}
 void t(){ if(std::this_thread::get_id()!=me) ++wrong; }
 void beginReport(ZYLString const&) override{t();++depth;} void endReport() override{t();--depth;} void setRange(unsigned) override{t();} void setMessage(ZYLString const&) override{t();} void setUnits(ZYLString const&) override{t();} void setStep(unsigned) override{t();} void incStep() override{t();} void incSteps(unsigned) override{t();}
 bool checkUserCancel() override{ t(); ++asked; return left>=0 && asked>left; } void setAllowUserCancel(bool) override{} bool isUserCancelAllowed() const override{return true;} void beginBusy() override{} void endBusy() override{} };
int main(){ std::cout.setstate(std::ios::failbit);
 for(int kind=0;kind<4;++kind) { Body b= kind==0?makePlateWithHoles(2,10):kind==1?makePotato(40):kind==2?makeDrilledCylinder():makeRing(3,2,40); linkAll(b); TessellatorConfig c; c.setMaxDist(0.3); c.setMaxLength(12);
  for(int threads:{1,4}) { b.clearSamples(3); auto want=fingerprint(tessellate(b,c,threads)); long total=0; int differ=0, nulls=0, parts=0, wrong=0, depth=0, same=0;
   for(long n=-1;n<=total;n+= n<60?1:1+total/60) { b.clearSamples(3); Tessellation t=withEmptyMeshes(b); BodyTessellator::FaceConfigMap m; R r(n); BodyTessellator bt(t.faces,c,b,m,threads!=1,threads,false,&r); auto g=bt.getGlobalMesh(nullptr); if(n<0) total=r.asked; wrong+=r.wrong; depth+=r.depth!=0; nulls+=!g; parts+=!!g;
     t.global=g; if(n>=0 && g && fingerprint(t)==want) ++same;
     auto again=fingerprint(tessellate(b,c,threads)); if(again!=want){ ++differ; if(differ<3) std::cerr<<"  after cancel at "<<n<<" of "<<total<<" differs\n"; }
     // the same tessellator, asked again
   }
   std::cerr<<"kind "<<kind<<" threads "<<threads<<" asked "<<total<<" null "<<nulls<<" mesh "<<parts<<" (whole "<<same<<") reruns that differ "<<differ<<" wrong thread "<<wrong<<" unbalanced "<<depth<<"\n"; } }
 // sdf and wrap
 auto g=[]{ Body b=makePlateWithHoles(2,10); linkAll(b); return tessellate(b).global; }();
 for(int threads:{1,4}) { long total=0; std::map<int,int> codes; for(long n=-1;n<=total;n+=1+total/60) { R r(n); ComputeSignedDistanceFieldOfTriangleMesh w(threads,&r); w.addMesh(g,true,0); ComputeSignedDistanceFieldConfig k; k.voxelSize=3; auto f=std::make_shared<SignedDistanceField>(Vec3<float>(),1.f,threads,nullptr); int code=w.run(f,k); if(n<0) total=r.asked; ++codes[code]; if(r.wrong) std::cerr<<"wrong thread\n"; } for(auto [k,v]:codes) std::cerr<<"sdf threads "<<threads<<" code "<<k<<": "<<v<<" of asked "<<total<<"\n"; }
}
