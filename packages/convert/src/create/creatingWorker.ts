/*
 * Turns one message holding files into one message holding a PDF, or a failure, inside a web
 * worker. The kind of the request picks the converter: images go in together, an office file goes
 * in alone with options that count what is left out and load fonts on demand. Both ways end in the
 * single `postMessage`.
 */
import type { OfficeKind } from "./createKinds";
import { type CreateReply, type CreateRequest, replyOf } from "./creating";
import type { CreatedFileOptions, FaceVariant } from "./faces/faceSet";
import { pdfFromPptx } from "./presentations";
import { pdfFromImages } from "./source-files/imagePages";
import type { LeftOutKind } from "./source-files/sourceFileLimits";
import { pdfFromDocx } from "./wordLayout/pdfFromDocx";
import { pdfFromXlsx } from "./workbooks/pdfFromXlsx";

const OFFICE_FILES: { readonly [kind in OfficeKind]: typeof pdfFromDocx } = {
  docx: pdfFromDocx,
  xlsx: pdfFromXlsx,
  pptx: pdfFromPptx,
};

self.onmessage = async ({ data }: MessageEvent<CreateRequest>) => {
  const { kind, files, fonts } = data;
  const leftOut = new Map<LeftOutKind, number>();
  const options: CreatedFileOptions = {
    unicodeFonts: () => fetchFonts(fonts),
    leftOut: (what, count = 1) => leftOut.set(what, (leftOut.get(what) ?? 0) + count),
  };
  let reply: CreateReply;
  try {
    // Awaited inside the `try`, so that a converter's rejection, a failed font download included,
    // becomes a reply too.
    const bytes = kind === "image" ? await pdfFromImages(files) : await OFFICE_FILES[kind](files[0]!.bytes, options);
    reply = { bytes, leftOut };
  } catch (error) {
    reply = replyOf(error);
  }
  self.postMessage(reply);
};

async function fetchFonts(addresses: CreateRequest["fonts"]): Promise<Record<FaceVariant, Uint8Array>> {
  const files = Object.entries(addresses).map(async ([style, address]) => {
    const reply = await fetch(address);
    // `fetch` resolves even for a status such as 404, whose body would otherwise be taken for a
    // font.
    if (!reply.ok) throw new Error("A font could not be loaded.");
    return [style, new Uint8Array(await reply.arrayBuffer())] as const;
  });
  return Object.fromEntries(await Promise.all(files)) as Record<FaceVariant, Uint8Array>;
}
