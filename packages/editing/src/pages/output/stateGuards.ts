import { joinBytes } from "@quorvel/core/bytes";
import type { PDFDocument, PDFObject } from "@quorvel/pdf/library/pdfLibrary";
import { isRegular } from "@quorvel/pdf/objects/syntax/pdfCharacters";
import { contentOps } from "../content/streams/contentOps";
import { decodedStreamBytes, pageContentStreams } from "../content/streams/storedStreams";
import { contentText } from "../content/streams/streamTokens";

/** What stands before and behind content so that the state it leaves doesn't reach what is drawn after it. */
export interface StateGuards {
  readonly before: string;
  readonly after: string;
}

const MAX_CONTENT_BYTES = 256 * 1024 * 1024;
const LINE_END = Uint8Array.of(10);

/**
 * Damaged content ends more states than it saves, where some readers stop drawing, or fewer: the guards make up for that.
 * Content that can't be read counts as sound.
 */
export function stateGuards(document: PDFDocument, entries: readonly PDFObject[]): StateGuards {
  const streams = pageContentStreams(document, document.context.obj([...entries]));
  const parts = streams.flatMap((stream) => [decodedStreamBytes(stream, MAX_CONTENT_BYTES) ?? LINE_END, LINE_END]);
  const states = new SavedStates();
  for (const part of parts) countLetters(part, states);
  if (states.isEven()) return states.guards();
  // The letters may belong to texts or pictures, so now the content is read, which takes much longer.
  const read = new SavedStates();
  for (const { op } of contentOps(contentText(joinBytes(parts)))) read.note(op);
  return read.guards();
}

class SavedStates {
  #open = 0;
  #surplus = 0;

  note(operator: string): void {
    if (operator === "q") this.#open++;
    else if (operator === "Q" && this.#open > 0) this.#open--;
    else if (operator === "Q") this.#surplus++;
  }

  isEven(): boolean {
    return this.#open + this.#surplus === 0;
  }

  guards(): StateGuards {
    return { before: "q\n".repeat(1 + this.#surplus), after: `\n${"Q\n".repeat(1 + this.#open)}` };
  }
}

const [SAVE, RESTORE] = [0x71, 0x51];

/** Takes each letter that stands alone for an operator. */
function countLetters(content: Uint8Array, states: SavedStates): void {
  const isApart = (code: number | undefined) => code === undefined || !isRegular(code);
  for (let at = 0; at < content.length; at++) {
    const code = content[at];
    if (code !== SAVE && code !== RESTORE) continue;
    if (isApart(content[at - 1]) && isApart(content[at + 1])) states.note(code === SAVE ? "q" : "Q");
  }
}
