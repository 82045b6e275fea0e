import type { PixelBox } from "@quorvel/text/scan/scanPixels";
import { diffScanWords, scanEditWords } from "@quorvel/text/scan/word-edits/scanWords";
import type { MeasuredScan, WordOnScan } from "./measuredScan";

/** A word of the scan that becomes another. */
export interface ChangedWord extends WordOnScan {
  readonly box: PixelBox;
  /** Several words where the old ones were fewer; empty where the word only goes. */
  readonly word: string;
  /** Gives the grain that it is drawn with. */
  readonly seed: number;
}

/** The new words in the places of the old ones. Throws with a sentence where that can't be done. */
export function changedWords({ words }: MeasuredScan, text: string): ChangedWord[] {
  const changes = diffScanWords(
    words.map((word) => word.text),
    scanEditWords(text),
  );
  return changes.flatMap((change) => {
    const replaced = words.slice(change.from, change.to);
    if (replaced.length === 0) {
      throw new Error("A scan edit can only change words that are there: add the new word in place of an old one.");
    }
    return replaced.map((old, index) => {
      const { box } = old;
      if (!box) throw new Error("This scanned word could not be measured, so it was not changed.");
      const isLast = index === replaced.length - 1;
      const word = isLast ? change.words.slice(index).join(" ") : (change.words[index] ?? "");
      return { ...old, box, word, seed: 131 * change.from + index + 1 };
    });
  });
}

export function tooLong({ word, text }: ChangedWord): Error {
  return new Error(`"${word}" is too long for the space of "${text}" on the scan.`);
}
