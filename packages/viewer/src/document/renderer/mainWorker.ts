// The script of the parsing worker. The renderer's own script bounds its pictures by `canvasMaxAreaInBytes` alone and
// raises an error for messages that it doesn't know, so the memory hints end here, before it hears of them.
import rendererScript from "pdfjs-dist/build/pdf.worker.min.mjs?url";
import { ContentSizeWatchers } from "./contentSize";
import { type AnnotationMessage, LightAnnotations } from "./lightAnnotations";
import { type ListMessage, ListRequests, type Post } from "./listRequests";
import { isMemoryHint } from "./memoryHints";
import { limitParsing } from "./parsingLimits";
import { handOverScans } from "./scans/handOverScans";

const worker = globalThis as unknown as { postMessage: Post };
const post: Post = worker.postMessage.bind(globalThis);
const watchers = new ContentSizeWatchers(post);
const requests = new ListRequests(post, (message) => dispatchEvent(new MessageEvent("message", { data: message })));
const annotations = new LightAnnotations();
worker.postMessage = (message, transfers) => requests.send(annotations.lightened(message), transfers);
addEventListener("message", (event: MessageEvent<ListMessage & AnnotationMessage>) => {
  const { data } = event;
  annotations.hear(data);
  if (isMemoryHint(data) || watchers.hear(data) || !requests.hear(data)) event.stopImmediatePropagation();
});

limitParsing(() => watchers.tell());
handOverScans(() => watchers.tell());
await import(/* @vite-ignore */ rendererScript);
