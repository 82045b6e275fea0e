import { IDENTITY_MATRIX } from "@quorvel/core/geometry/matrix";
import { messageOf } from "@quorvel/core/messageOf";
import { type CollectorOptions, GeometryCollector, GeometryLimitError } from "./geometryCollector";
import { PageGeometryIndex } from "./pageGeometryIndex";
import { PathRecorder, replayPaths } from "./pathRecording";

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

/** So many are enough for the engine to compile the code for speed. */
const PRACTICE_PATHS = 4000;

/** Indexes a made-up page: code is quick only once it has run for a while, and the worker is there before its page is. */
function practise(): void {
  const practice = new GeometryCollector();
  const recorder = new PathRecorder((numbers) => replayPaths(numbers, practice));
  for (let path = 0; path < PRACTICE_PATHS; path++) {
    const [x, y] = [(path * 37) % 1000, (path * 61) % 700];
    recorder.beginPath({ stroked: true, filled: false, ink: 1 }, IDENTITY_MATRIX);
    recorder.moveTo(x, y);
    recorder.lineTo(x + 20, y);
    recorder.curveTo(x + 31, y, x + 40, y + 9, x + 40, y + 20);
    recorder.closePath();
    recorder.endPath();
  }
  recorder.flush();
  PageGeometryIndex.fromBuilder(practice);
}

practise();
