/*
 * Gathers pages sent one by one and, on a message without a page, writes them all in the wanted
 * format and posts back the file or the error's message.
 */
import { messageOf } from "@quorvel/core/messageOf";
import type { PageReading } from "../reading/pageRecord";
import type { WritingMessage, WritingReply, WritingRequest, WrittenFormat } from "./fileWriting";
import { toPptx } from "./slides-and-text/slides";
import { toHtml, toRtf, toText } from "./slides-and-text/textFormats";
import { toXlsx } from "./spreadsheet/workbook";
import { toDocx } from "./wordDocument/writeDocument";

type Writer = (pages: readonly PageReading[], title: string, numbers: WritingRequest["numbers"]) => Uint8Array | string;

const WRITERS: Readonly<Record<WrittenFormat, Writer>> = {
  docx: toDocx,
  // `toXlsx` takes the numbers where the others take the title, so it can't be listed directly.
  xlsx: (pages, _, numbers) => toXlsx(pages, numbers),
  pptx: toPptx,
  txt: toText,
  rtf: toRtf,
  html: toHtml,
};

/**
 * Never emptied: a second request would write the same pages again, with any sent since.
 */
const pages: PageReading[] = [];

self.onmessage = ({ data }: MessageEvent<WritingMessage>) => {
  if ("page" in data) {
    pages.push(data.page);
    return;
  }
  const { format, title, numbers } = data;
  const reply = (message: WritingReply) => self.postMessage(message);
  try {
    reply({ file: WRITERS[format](pages, title, numbers) });
  } catch (error) {
    reply({ error: messageOf(error) });
  }
};
