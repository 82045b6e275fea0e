import { RENDERER_PRELUDES } from "../renderer/loadRenderer";
import type { RendererLibrary } from "../renderer/rendererLibrary";
import { newWorkerLike } from "../renderer/workerSwap";
import type { RendererWorker } from "../renderer/workers";

/** Made once for each script, and kept for the life of the page. */
const bootstraps = new Map<string, string>();

/** Address of a script that prepares the renderer worker and then runs the one given. */
export function workerBootstrap(scriptAddress: string): string {
  if (typeof Blob === "undefined" || typeof URL.createObjectURL !== "function") return scriptAddress;
  const page = globalThis.location?.href;
  if (!URL.canParse(scriptAddress, page) || !URL.canParse(RENDERER_PRELUDES, page)) return scriptAddress;
  const script = new URL(scriptAddress, page).href;
  let bootstrap = bootstraps.get(script);
  if (!bootstrap) {
    // Imported statically: a worker reports a module that it can't load, but not an import that fails later.
    const modules = [new URL(RENDERER_PRELUDES, page).href, script];
    const text = modules.map((address) => `import ${JSON.stringify(address)};\n`).join("");
    bootstrap = URL.createObjectURL(new Blob([text], { type: "text/javascript" }));
    bootstraps.set(script, bootstrap);
  }
  return bootstrap;
}

/** Runs an action while the renderer starts its drawing workers from the script given; without one it just runs. */
export function withWorkerScript<Result>(
  { GlobalWorkerOptions }: RendererLibrary,
  scriptAddress: string | undefined,
  action: () => Result,
): Result {
  if (!scriptAddress) return action();
  const before = GlobalWorkerOptions.rendererSrc;
  GlobalWorkerOptions.rendererSrc = workerBootstrap(scriptAddress);
  try {
    return action();
  } finally {
    GlobalWorkerOptions.rendererSrc = before || "";
  }
}

/** Makes successors of a document's drawing worker. */
export function workerMaker(library: RendererLibrary, scriptAddress: string) {
  return (oldWorker: RendererWorker) => withWorkerScript(library, scriptAddress, () => newWorkerLike(oldWorker));
}
