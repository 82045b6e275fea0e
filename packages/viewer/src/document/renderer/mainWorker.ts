// The script of the parsing worker. The renderer's own script bounds its pictures by `canvasMaxAreaInBytes` alone and
// raises an error for messages that it doesn't know, so the memory hints end here, before it hears of them.
import rendererScript from "pdfjs-dist/build/pdf.worker.min.mjs?url";
import { type ListMessage, ListRequests, type Post } from "./listRequests";
import { isMemoryHint } from "./memoryHints";
import { limitParsing } from "./parsingLimits";

const worker = globalThis as unknown as { postMessage: Post };
const requests = new ListRequests(worker.postMessage.bind(globalThis), (message) =>
  dispatchEvent(new MessageEvent("message", { data: message })),
);
worker.postMessage = (message, transfers) => requests.send(message, transfers);
addEventListener("message", (event: MessageEvent<ListMessage>) => {
  if (isMemoryHint(event.data) || !requests.hear(event.data)) event.stopImmediatePropagation();
});

limitParsing();
await import(/* @vite-ignore */ rendererScript);
