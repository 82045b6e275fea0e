import { boxForText } from "@app/adapter/markups/creation/freeTextBoxes";
import { fitCalloutToBox } from "@quorvel/annotations/drawing/free-text-layout/callout";
import { growFreeTextHeight } from "@quorvel/annotations/drawing/free-text-layout/fitting";
import type { FreeTextMarkup } from "@quorvel/annotations/model/markupRecord";
import type { MarkupPatch } from "@quorvel/annotations/model/operations/createAndUpdate";
import { normaliseRuns, RICH_TEXT_LIMITS, runsText } from "@quorvel/annotations/rich-text/runs/richTextRun";
import { richRunsOf } from "@quorvel/annotations/rich-text/runs/styledToRuns";
import { runsToRichText } from "@quorvel/annotations/rich-text/runs/writeRuns";
import { roomWhileTyping } from "../model/boxWhileTyping";
import { type CharacterStyles, charStylesToRuns, hasCharStyles, runsToCharStyles } from "../model/characterStyles";

/** The rich text of the styled characters; null when none is styled, or the text is longer than rich texts may be. */
function richContentsOf(text: string, styles: CharacterStyles): string | null {
  if (!hasCharStyles(styles.slice(0, text.length))) return null;
  const runs = charStylesToRuns(text, styles);
  const last = RICH_TEXT_LIMITS.runs - 1;
  const rest = runsText(runs.slice(last));
  const kept = normaliseRuns(runs.length > RICH_TEXT_LIMITS.runs ? [...runs.slice(0, last), { text: rest }] : runs);
  return runsText(kept) === text ? runsToRichText(kept) : null;
}

/** What is stored of a text while its typing goes on; null when that is there already. Its box waits for the end. */
export function textPatch(
  markup: FreeTextMarkup,
  text: string,
  styles: CharacterStyles | null,
): Pick<FreeTextMarkup, "contents" | "richContents"> | null {
  const isSame = text === markup.contents;
  if (isSame && (!styles || hasSameRuns(markup, styles))) return null;
  return { contents: text, richContents: styles && richContentsOf(text, styles) };
}

function hasSameRuns(markup: FreeTextMarkup, styles: CharacterStyles): boolean {
  const stored = runsToCharStyles(richRunsOf(markup) ?? []);
  const runs = [stored, styles].map((list) => JSON.stringify(charStylesToRuns(markup.contents, list)));
  return runs[0] === runs[1];
}

/** The box, and the leader with it, that a text needs once it is typed. */
export function boxPatch(markup: FreeTextMarkup): MarkupPatch {
  const { rotation, autoSize, contents } = markup;
  if (!Number.isFinite(rotation) || autoSize === "fixed-height") return {};
  if (autoSize !== "auto") return fitCalloutToBox(markup, growFreeTextHeight(markup, contents));
  const { box, capped } = boxForText(markup, contents, roomWhileTyping(markup));
  return { ...fitCalloutToBox(markup, box), ...(capped && { autoSize: "none" }) };
}
