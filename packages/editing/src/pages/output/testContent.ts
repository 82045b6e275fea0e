/*
 * Turns the content of pages into text that tests can search: the streams are found, decoded,
 * joined by line ends and stripped of hex strings before Tj.
 */
import { type PDFDocument, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { decodedStreamBytes, pageContentStreams } from "../content/streams/storedStreams";
import { contentText } from "../content/streams/streamTokens";
import { loadPdf } from "../frame/loadAndSavePdf";

/** What each page draws, with its texts readable: "<48690A> Tj" becomes "(Hi\n) Tj". */
export async function drawnContents(bytes: Uint8Array): Promise<string[]> {
  const document = await loadPdf(bytes);
  return document.getPages().map(({ node }) => contentOf(document, node.get(PDFName.of("Contents"))));
}

export function contentOf(document: PDFDocument, contents: Parameters<typeof pageContentStreams>[1]): string {
  const streams = pageContentStreams(document, contents);
  // A stream that can't be decoded counts as empty, so the others can still be looked at.
  const texts = streams.map((stream) => contentText(decodedStreamBytes(stream, 1e6) ?? new Uint8Array()));
  // Two digits make one letter, which suits fonts with one-byte codes only.
  return texts.join("\n").replace(/<([0-9A-F]+)> Tj/gi, (_, hex: string) => `(${hex.replace(/../g, letterOf)}) Tj`);
}

function letterOf(code: string): string {
  return String.fromCharCode(Number.parseInt(code, 16));
}
