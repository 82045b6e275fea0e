import { type PDFDict, type PDFDocument, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import type { ContentPart } from "../rewriting/contentParts";
import { MAX_REWRITTEN_BYTES } from "../rewriting/rewriteContent";
import { TextFollower } from "../rewriting/textFollower";
import { contentOps, MAX_CONTENT_OPS } from "../streams/contentOps";
import { joinedContent, pageContentStreams } from "../streams/storedStreams";
import { stringTokens, tokenBytes } from "../streams/streamTokens";

/** A font, a string that is shown in it, and whether it can be seen. */
export type ShowText = (font: PDFDict, bytes: Uint8Array, isVisible: boolean) => void;

/** The operators that show text. */
export const SHOWING: ReadonlySet<string> = new Set(["Tj", "TJ", "'", '"']);

/** Gives what a part shows as text. False for one that couldn't be read to its end. */
export function readShownTexts(document: PDFDocument, part: ContentPart, show: ShowText): boolean {
  const streams =
    part.kind === "page" ? pageContentStreams(document, part.page.get(PDFName.of("Contents"))) : [part.stream];
  const text = joinedContent(streams, MAX_REWRITTEN_BYTES);
  return text !== null && readOperations(text, part.resources, show);
}

function readOperations(text: string, resources: PDFDict | null, show: ShowText): boolean {
  const follower = new TextFollower(resources);
  let operations = 0;
  for (const operation of contentOps(text)) {
    operations++;
    follower.follow(operation);
    const { font, isInvisible } = follower.state;
    if (!font || !SHOWING.has(operation.op)) continue;
    for (const token of stringTokens(operation.operands.at(-1) ?? "")) show(font, tokenBytes(token), !isInvisible);
  }
  return operations < MAX_CONTENT_OPS;
}
