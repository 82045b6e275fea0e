import type { WorkerMessageHandler } from "pdfjs-dist/build/pdf.worker.min.mjs";
import rendererScript from "pdfjs-dist/build/pdf.worker.min.mjs?url";

/** The renderer's parsing side, in a worker that isn't the renderer's own. */
export async function rendererParser(): Promise<typeof WorkerMessageHandler> {
  const scope = globalThis as { window?: unknown };
  scope.window = scope; // where there is none, the script takes the worker for its own and answers its messages
  try {
    return (await import(/* @vite-ignore */ rendererScript)).WorkerMessageHandler;
  } finally {
    delete scope.window;
  }
}
