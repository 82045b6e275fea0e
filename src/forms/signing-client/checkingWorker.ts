/*
 * Checks the signatures of each file posted to this worker and answers with percentages on the
 * way, then with either the packed findings or an error text.
 */
import type { ReadDrawn } from "@quorvel/pdf/objects/drawnObjects";
import { rendererParser } from "@quorvel/viewer/document/renderer/object-reading/rendererParser";
import { rendererReading } from "@quorvel/viewer/document/renderer/object-reading/rendererReading";
import { limitParsing } from "@quorvel/viewer/document/renderer/parsingLimits";
import type { CheckReply } from "./checkInWorker";
import { type FileToCheck, lookAtSignatures } from "./lookAtSignatures";
import { packChecks } from "./packedChecks";

limitParsing(() => {}); // what is too large to be drawn is told when the drawing opens

let parser: ReturnType<typeof rendererParser> | undefined;
const readDrawn: ReadDrawn = async (bytes, key) => {
  // The promise is kept, not its result, so calls that overlap share one parser.
  parser ??= rendererParser();
  return rendererReading(bytes, await parser, key);
};

const reply = (message: CheckReply) => postMessage(message);

addEventListener("message", async ({ data }: MessageEvent<FileToCheck>) => {
  let told = 0;
  const tell = (share: number) => {
    // Only a new whole percent is posted: after 0.121 has sent 12, 0.129 sends nothing, nor does a
    // share below 0.01 at the start.
    if (Math.floor(share * 100) === told) return;
    told = Math.floor(share * 100);
    reply({ percent: told });
  };
  try {
    reply({ found: packChecks(await lookAtSignatures(data, readDrawn, tell)) });
  } catch (error) {
    reply({ error: (error as Error | null)?.message || "The signatures could not be read" });
  }
});
