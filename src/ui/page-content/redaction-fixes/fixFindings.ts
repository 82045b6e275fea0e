import type { CheckArea, RedactionFinding } from "@app/commands/content/redaction-check/redactionFindings";
import {
  arePagesMoved,
  bytesToCheck,
  lastCheckInputs,
  redactionCheckStore,
  runRedactionCheck,
} from "@app/commands/content/redaction-check/runRedactionCheck";
import { runBusy } from "@app/commands/content/redaction-marks/pageEditStore";
import { type SanitiseChoices, sanitiseOpenDrawing } from "@app/commands/document-tools/commands/sanitising";
import { bytesForEdit } from "@app/commands/pages/command-frame/drawingBytes";
import { reopenWith } from "@app/commands/pages/command-frame/reopening";
import { workOn } from "@app/drawings/tabs/showing";
import { countText } from "@app/model/wording";
import type { Turn } from "@app/state/drawing/turns";
import { callEngine, reportEngineFailure, storeInFront } from "@app/state/engine-access/adapterAccess";
import type { RedactionLeftover } from "@app/state/engine-access/hooks/commandHooks";
import { type FixArea, isEmptyFixBatch, type MergedFixes, mergeFindingFixes } from "@app/ui/panels/findingPopover";
import {
  columnValuesKey,
  LEGEND_TABLE_KEY,
  MARKUP_DATA_KEYS,
  MEASURING_KEYS,
} from "@quorvel/annotations/model/dataKeys";
import type { Annotation, MarkupData, PlainValue } from "@quorvel/annotations/model/markupRecord";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { ScrubbedFile, WordScrub } from "./blankWords";
import { removeWholeWords } from "./wordRemoval";

/** Takes away what the findings tell of, and checks the file again. */
export async function fixFindings(findings: readonly RedactionFinding[]): Promise<void> {
  const { result, running, fixing, name } = redactionCheckStore.get();
  const inputs = lastCheckInputs();
  const fixes = mergeFindingFixes(findings);
  if (!result || !inputs || running || fixing || isEmptyFixBatch(fixes)) return;
  redactionCheckStore.set({ fixing: true, fixed: null });
  try {
    const { drawing, areas } = inputs;
    // One turn for all of it: the person may want another drawing meanwhile, and gets it afterwards.
    let isOutdated = false;
    const done = await workOn(drawing, async (turn) => {
      isOutdated = arePagesMoved(inputs);
      return isOutdated ? [] : repair(fixes, areas, turn);
    });
    if (!done) return;
    // Nothing can look again for what was found before the application ended: what was mended leaves the list here.
    const isFixed = ({ kind, page }: RedactionLeftover) =>
      done.length > 0 && findings.some((finding) => finding.fix && finding.kind === kind && finding.page === page);
    const former = inputs.former?.filter((left) => !isFixed(left));
    await runRedactionCheck(bytesToCheck, { ...inputs, former }, name);
    if (lastCheckInputs()?.drawing !== drawing) return; // another drawing's check is shown by now
    const again = former ? "." : ", and checked the file again.";
    const sentence = isOutdated
      ? "pages were moved meanwhile, so nothing was fixed yet. The file was checked again."
      : `${done.join(", ") || "nothing could be fixed"}${again}`;
    redactionCheckStore.set({ fixed: sentence[0].toUpperCase() + sentence.slice(1) });
  } catch (error) {
    reportEngineFailure("Fixing what was found", error);
  } finally {
    redactionCheckStore.set({ fixing: false });
  }
}

/**
 * Tells what was done; null when the file could not be written anew. Objects come first: the other repairs may give them
 * other numbers.
 */
async function repair(
  { areas, markups, cats, scrubs }: MergedFixes,
  checked: readonly CheckArea[],
  turn: Turn,
): Promise<readonly string[] | null> {
  const done: string[] = [];
  const scrubbed = scrubs.length > 0 ? await blankWords(scrubs, turn) : null;
  const changed = markups.filter(({ id, page, terms }) => removeWordsFromMarkup(id, page, terms)).length;
  if (changed > 0) done.push(`took the words out of ${countText(changed, "markup")}`);
  if (cats.length > 0) {
    const removed = await removeHidden(cats, turn);
    if (removed !== null) done.push(`removed ${countText(removed, "hidden item")} (${cats.join(", ")})`);
  }
  if (scrubbed) done.push(...scrubbedTexts(scrubbed));

  const { reapplyRedactionAreas } = await import("@app/commands/content/redaction-marks/applying");
  const isMeant = (area: FixArea) =>
    areas.some(({ page, x1, y1 }) => page === area.page && x1 === area.x1 && y1 === area.y1);
  // Also without an area: a save only adds to what the file holds, and would leave the words in it.
  if (!(await reapplyRedactionAreas(checked.filter(isMeant), turn))) return null;
  if (areas.length > 0) done.push(`applied ${countText(areas.length, "area")} again`);
  return done;
}

function scrubbedTexts({ changed, scripts, files }: ScrubbedFile): string[] {
  const done = files.map((name) => (name ? `removed the attached file "${name}"` : "removed an attached file"));
  if (scripts > 0) done.unshift(`removed ${countText(scripts, "script")}`);
  if (changed > 0) done.push(`blanked the words in ${countText(changed, "part")} of the file`);
  return done;
}

/** Null when it was not done. */
async function blankWords(scrubs: readonly WordScrub[], within: Turn): Promise<ScrubbedFile | null> {
  const label = "Blank redacted words";
  const scrubbed = await runBusy(
    label,
    async () => {
      const { blankWordsInObjects } = await import("./blankWords");
      const bytes = await bytesForEdit();
      const result = await blankWordsInObjects(bytes, scrubs);
      if (result.bytes !== bytes) await reopenWith(label, result.bytes);
      return result;
    },
    { within },
  );
  return scrubbed ?? null;
}

/** Null when it was not done. */
async function removeHidden(categories: readonly string[], within: Turn): Promise<number | null> {
  const { SANITISE_CATEGORIES } = await import("@quorvel/editing/pages/hidden-information/sanitise/sanitise");
  const choices = Object.fromEntries(
    SANITISE_CATEGORIES.map((category) => [category, categories.includes(category)]),
  ) as SanitiseChoices;
  const result = await sanitiseOpenDrawing(choices, false, within);
  return result && Object.values(result.removed).reduce((sum, count) => sum + count, 0);
}

/** The markup may have another id in the file: then it is the first one of the page that holds the words. */
function removeWordsFromMarkup(id: string, page: PageNumber, terms: readonly string[]): boolean {
  const store = storeInFront();
  if (!store) return false;
  const hasWords = (text: string | null) => text !== null && removeWholeWords(text, terms) !== text;
  const holdsWords = ({ contents, subject, author, data }: Annotation) =>
    [contents, subject, author].some(hasWords) || withoutWordsInData(data, terms) !== data;
  const markup = store.get(id) ?? store.all().find((other) => other.page + 1 === page && holdsWords(other));
  if (!markup || !holdsWords(markup)) return false;
  const patch = {
    contents: removeWholeWords(markup.contents, terms),
    subject: markup.subject && removeWholeWords(markup.subject, terms),
    ...(hasWords(markup.contents) && { richContents: null }), // it says the same again
    ...(hasWords(markup.author) && { author: null }), // a part of a name would be somebody else
    data: withoutWordsInData(markup.data, terms),
  };
  return callEngine("Taking words out of a markup", () => store.update(markup.id, patch)) !== undefined;
}

/** What people write about a markup beside its fields: rooms, own columns, legends. All other data is for the program. */
const WRITTEN_DATA = [MEASURING_KEYS.space, columnValuesKey, LEGEND_TABLE_KEY, MARKUP_DATA_KEYS.comment];

/** The very data when none of the terms is in it. */
function withoutWordsInData(data: MarkupData, terms: readonly string[]): MarkupData {
  const changed = WRITTEN_DATA.flatMap((key) => {
    const value = data[key];
    const left = value === undefined ? undefined : withoutWordsIn(value, terms);
    return left === undefined || JSON.stringify(left) === JSON.stringify(value) ? [] : [[key, left] as const];
  });
  return changed.length > 0 ? { ...data, ...Object.fromEntries(changed) } : data;
}

function withoutWordsIn(value: PlainValue, terms: readonly string[]): PlainValue {
  if (typeof value === "string") return removeWholeWords(value, terms);
  if (typeof value !== "object" || value === null) return value;
  if (Array.isArray(value)) return value.map((part) => withoutWordsIn(part, terms));
  return Object.fromEntries(Object.entries(value).map(([key, part]) => [key, withoutWordsIn(part, terms)]));
}
