/** The script of the renderer's parsing worker. As a module it starts nothing by itself, except in a worker of the browser. */
declare module "pdfjs-dist/build/pdf.worker.min.mjs" {
  export const WorkerMessageHandler: { initializeFromPort(port: EventTarget): void };
}
