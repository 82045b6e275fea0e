/*
 * Connects the worker's messages to the held file, the queue for big files and the request
 * handler.
 */
import { handlePageEditsRequest } from "./handlePageEdits";
import type { PageEditsReply, PageEditsRequest, ReleaseMessage } from "./pageEditsMessages";
import { BigJobQueue, WorkerBytesHolder } from "./workerBytes";

const held = new WorkerBytesHolder();
const queue = new BigJobQueue();
const reply = (message: PageEditsReply) => self.postMessage(message);

self.onmessage = ({ data }: MessageEvent<PageEditsRequest | ReleaseMessage>) => {
  if ("release" in data) {
    held.release(data);
    return;
  }
  // Taken as the message arrives, before any queueing, so a waiting job keeps its bytes even when
  // another file replaces the held one.
  const bytes = held.take(data);
  if (bytes) void queue.run(bytes.length, () => handlePageEditsRequest(data, bytes, reply));
  else reply({ id: data.id, kind: "read" in data ? "read-error" : "error", error: "the file's bytes are not held" });
};
