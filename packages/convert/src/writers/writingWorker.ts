import { messageOf } from "@quorvel/core/messageOf";
import type { PageReading } from "../reading/pageRecord";
import type { WritingMessage, WritingReply, WrittenFormat } from "./fileWriting";
import { toHtml, toPptx, toRtf, toText } from "./slides-and-text";
import { toXlsx } from "./spreadsheet";
import { toDocx } from "./wordDocument";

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
