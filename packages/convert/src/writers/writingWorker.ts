import type { WritingReply, WritingRequest, WrittenFormat } from "./fileWriting";
import { toHtml, toPptx, toRtf, toText } from "./slides-and-text";
import { toXlsx } from "./spreadsheet";
import { toDocx } from "./wordDocument";

const WRITERS: Readonly<Record<WrittenFormat, (pages: WritingRequest["pages"], title: string) => Uint8Array | string>> =
  {
    docx: toDocx,
    xlsx: toXlsx,
    pptx: toPptx,
    txt: toText,
    rtf: toRtf,
    html: toHtml,
  };

self.onmessage = ({ data: { pages, format, title } }: MessageEvent<WritingRequest>) => {
  const reply = (message: WritingReply) => self.postMessage(message);
  try {
    reply({ file: WRITERS[format](pages, title) });
  } catch (error) {
    reply({ error: error instanceof Error ? error.message : String(error) });
  }
};
