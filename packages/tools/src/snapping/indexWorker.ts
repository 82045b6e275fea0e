import { messageOf } from "@quorvel/core/messageOf";
import { type CollectorOptions, GeometryCollector, GeometryLimitError } from "./geometryCollector";
import { PageGeometryIndex } from "./pageGeometryIndex";
import { replayPaths } from "./pathRecording";

/** One `start`, the page's paths in order, then `finish`. */
export type IndexRequest =
  | { readonly type: "start"; readonly options: CollectorOptions }
  | { readonly type: "paths"; readonly numbers: Float64Array }
  | { readonly type: "finish" };

export type IndexReply =
  | { readonly type: "ready"; readonly index: PageGeometryIndex }
  | { readonly type: "limit"; readonly limit: number }
  | { readonly type: "failed"; readonly message: string };

let collector = new GeometryCollector();

self.onmessage = ({ data }: MessageEvent<IndexRequest>) => {
  try {
    answer(data);
  } catch (error) {
    reply(error instanceof GeometryLimitError ? { type: "limit", limit: error.limit } : failure(error));
  }
};

function answer(request: IndexRequest): void {
  switch (request.type) {
    case "start":
      collector = new GeometryCollector(request.options);
      break;
    case "paths":
      replayPaths(request.numbers, collector);
      break;
    case "finish": {
      const index = PageGeometryIndex.fromBuilder(collector);
      reply({ type: "ready", index }, buffersOf(index));
    }
  }
}

function failure(error: unknown): IndexReply {
  return { type: "failed", message: messageOf(error) };
}

function reply(message: IndexReply, transfer: ArrayBuffer[] = []): void {
  self.postMessage(message, { transfer });
}

/** The memory of every typed array in a record, however deep. */
function buffersOf(record: object): ArrayBuffer[] {
  return Object.values(record).flatMap((member) => {
    if (ArrayBuffer.isView(member)) return [member.buffer as ArrayBuffer];
    return member !== null && typeof member === "object" ? buffersOf(member) : [];
  });
}
