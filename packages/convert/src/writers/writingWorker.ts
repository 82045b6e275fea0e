import { messageOf } from "@quorvel/core/messageOf";
import type { PageReading } from "../reading/pageRecord";
import type { WritingMessage, WritingReply, WrittenFormat } from "./fileWriting";
import { toPptx } from "./slides-and-text/slides";
import { toHtml, toRtf, toText } from "./slides-and-text/textFormats";
import { toXlsx } from "./spreadsheet/workbook";
import { toDocx } from "./wordDocument/writeDocument";

const WRITERS: Readonly<Record<WrittenFormat, (pages: readonly PageReading[], title: string) => Uint8Array | string>> =
  {
    docx: toDocx,
    xlsx: toXlsx,
    pptx: toPptx,
    txt: toText,
    rtf: toRtf,
    html: toHtml,
  };

const pages: PageReading[] = [];

self.onmessage = ({ data }: MessageEvent<WritingMessage>) => {
  if ("page" in data) {
    pages.push(data.page);
    return;
  }
  const { format, title } = data;
  const reply = (message: WritingReply) => self.postMessage(message);
  try {
    reply({ file: WRITERS[format](pages, title) });
  } catch (error) {
    reply({ error: messageOf(error) });
  }
};
