import { movedLeftovers, pageWay } from "@app/drawings/drafts/pageWays";
import { downloadBlob, drawingBaseName } from "@app/drawings/exporting/downloads";
import { keeperOf } from "@app/drawings/save-state/draftKeeper";
import { activate } from "@app/drawings/tabs/drawingTabs";
import { workOn } from "@app/drawings/tabs/showing";
import { countText } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { isUnsaved } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { currentAdapter, engineFor } from "@app/state/engine-access/adapterAccess";
import type { RedactionLeftover } from "@app/state/engine-access/hooks/commandHooks";
import { Store } from "@app/state/store";
import { messageOf } from "@quorvel/core/messageOf";
import type { UpdatedFile } from "../../pages/ranged/checkCopy";
import { type CheckArea, checkSummary, type RedactionCheckResult, resultOfFormerCheck } from "./redactionFindings";
import { checkReportPdf, checkReportText } from "./report";

/** What is checked is the file that a save would write. */
export const UNTIL_SAVED = "Save the drawing: until then, its file still holds what was redacted.";

export interface RedactionCheckState {
  readonly open: boolean;
  readonly running: boolean;
  readonly result: RedactionCheckResult | null;
  /** That of the drawing. */
  readonly name: string;
  /** Something that was found is being repaired. */
  readonly fixing: boolean;
  /** What the last repair did. */
  readonly fixed: string | null;
}

export const redactionCheckStore = new Store<RedactionCheckState>({
  ...{ open: false, running: false, result: null, name: "" },
  ...{ fixing: false, fixed: null },
});

interface CheckInputs {
  /** Whose file it is: what was found is mended there. */
  readonly drawing: Drawing;
  /** The drawing's when it was redacted: the areas count its pages so. */
  readonly pageIds: Drawing["pageIds"];
  readonly areas: readonly CheckArea[];
  readonly areaTexts: readonly string[] | null;
  readonly filledIn?: readonly string[];
  /** How many of the redacted pictures other places of the drawing show as they were. */
  readonly picturesElsewhere?: number;
  /** What was found before the application ended: there is no more to check by. */
  readonly former?: readonly RedactionLeftover[];
}

type FileReading = (drawing: Drawing) => Promise<Uint8Array | UpdatedFile>;

let last: CheckInputs | null = null;
let runs = 0;
const runsOfDrawings = new WeakMap<Drawing, number>();

/** What was checked last, to check it again after a repair. */
export function lastCheckInputs(): CheckInputs | null {
  return last;
}

/** Whether pages were moved, put in or taken out since: what was found then names them by their former numbers. */
export function arePagesMoved({ drawing, pageIds }: CheckInputs): boolean {
  return drawing.pageIds !== pageIds;
}

/** The areas where their pages are now. The words of a page that is gone are still looked for. */
function withPagesOfNow(inputs: CheckInputs): CheckInputs {
  if (!arePagesMoved(inputs)) return inputs;
  const { pageIds } = inputs.drawing;
  const toNow = pageWay(inputs.pageIds, pageIds);
  const areas = inputs.areas.map((area) => ({ ...area, page: toNow(area.page) })).filter(({ page }) => page >= 0);
  const former = inputs.former && movedLeftovers(inputs.former, toNow);
  return { ...inputs, pageIds, areas, former };
}

interface LeftAfterCheck {
  readonly left: readonly RedactionLeftover[];
  readonly pageIds: Drawing["pageIds"];
  readonly saves: number;
}

const leftInDrawings = new WeakMap<Drawing, LeftAfterCheck>();

/** For drafts. Who has saved the drawing since then knew of it. */
export function leftAfterCheck(drawing: Drawing): readonly RedactionLeftover[] | null {
  const known = leftInDrawings.get(drawing);
  if (!known || known.saves !== drawing.saves) return null;
  return movedLeftovers(known.left, pageWay(known.pageIds, drawing.pageIds));
}

function keepWhatIsLeft({ drawing, pageIds }: CheckInputs, result: RedactionCheckResult | null): void {
  const left = (result?.findings ?? []).map(({ kind, page }) => ({ kind, page }));
  if (result?.passed) leftInDrawings.delete(drawing);
  else leftInDrawings.set(drawing, { left, pageIds, saves: drawing.saves });
  if (isUnsaved(drawing)) keeperOf(drawing).noted();
}

/** Shows again what a check had found before the application ended. */
export function bringBackCheck(drawing: Drawing, former: readonly RedactionLeftover[]): Promise<void> {
  const inputs = { drawing, pageIds: drawing.pageIds, areas: [], areaTexts: null, former };
  return runRedactionCheck(bytesToCheck, inputs, drawing.name);
}

/**
 * Checks a file, and shows the result. Of several runs for a drawing only the last one counts. Who has gone on to another
 * drawing and its check, or closed the dialog, is told in a sentence.
 */
export async function runRedactionCheck(read: FileReading, redacted: CheckInputs, name: string): Promise<void> {
  last = redacted;
  const run = ++runs;
  const { drawing } = redacted;
  runsOfDrawings.set(drawing, run);
  keepWhatIsLeft(redacted, redacted.former ? resultOfFormerCheck(redacted.former) : null);
  redactionCheckStore.set({ open: frontDrawing() === drawing, running: true, result: null, name, fixed: null });
  const { inputs, result } = await checkAsItIs(read, redacted);
  if (runsOfDrawings.get(drawing) !== run) return;
  keepWhatIsLeft(inputs, result);
  if (run === runs) {
    last = inputs;
    redactionCheckStore.set({ running: false, result });
    if (redactionCheckStore.get().open) return;
    closeRedactionCheck();
  }
  const show = async () => {
    if (!(await activate(drawing.id)) || runsOfDrawings.get(drawing) !== run) return;
    // Another drawing's check has taken its place, or it tells of pages that stand elsewhere by now.
    if (run !== runs || arePagesMoved(inputs)) return runRedactionCheck(read, inputs, name);
    last = inputs;
    redactionCheckStore.set({ open: true, result });
  };
  const action = { label: "Show", run: () => void show() };
  const rest = result.passed && isUnsaved(drawing) ? ` ${UNTIL_SAVED}` : "";
  showToast(`${name}: ${checkSummary(result)}${rest}`, result.passed ? "info" : "error", action);
}

/** Once more when pages were moved during the check. */
async function checkAsItIs(read: FileReading, redacted: CheckInputs) {
  let inputs = redacted;
  let result: RedactionCheckResult;
  do {
    inputs = withPagesOfNow(inputs);
    result = await check(read, inputs);
  } while (arePagesMoved(inputs));
  return { inputs, result };
}

async function check(
  read: FileReading,
  { drawing, areas, areaTexts, filledIn, picturesElsewhere = 0, former }: CheckInputs,
): Promise<RedactionCheckResult> {
  if (former) return resultOfFormerCheck(former);
  try {
    const { checkRedaction } = await import("./checkRedaction");
    const result = await checkRedaction(await read(drawing), areas, areaTexts, filledIn);
    if (picturesElsewhere === 0) return result;
    const shown = `the drawing still shows ${countText(picturesElsewhere, "redacted picture")} elsewhere, as before`;
    return { ...result, notSearched: [shown, result.notSearched].filter(Boolean).join("; ") };
  } catch (error) {
    const limited = `the check could not finish: ${messageOf(error)}`;
    return { passed: false, findings: [], limited, notSearched: null, pagesChecked: 0, terms: 0 };
  }
}

/** The drawing as a save would write it now, without its password. It comes to the front for that, if need be. */
export async function bytesToCheck(drawing: Drawing): Promise<Uint8Array | UpdatedFile> {
  const picture = await workOn(drawing, () => engineFor(drawing).takeSavePicture());
  if (!picture) throw new Error(`${drawing.name} was closed`);
  const source = await currentAdapter().savedSource({ picture });
  if (source) {
    const { bytes } = picture;
    const baseSize = bytes instanceof Uint8Array ? bytes.length : bytes.size;
    const slice: UpdatedFile["slice"] = (start, end) => source.slice(start, end);
    return { size: source.size, slice, baseSize };
  }
  if (picture.drawing.lock) return currentAdapter().savePlainPdf({ picture, asSaved: true });
  return (await currentAdapter().savePdfReport({ picture })).bytes;
}

/** What was found is of use for this drawing alone, and holds it. */
export function closeRedactionCheck(): void {
  const { running, fixing } = redactionCheckStore.get();
  redactionCheckStore.set({ open: false });
  if (running || fixing) return; // it goes on, and is told
  last = null;
  redactionCheckStore.set({ result: null, fixed: null });
}

function headOfReport(name: string, drawing: Drawing | null | undefined) {
  return { name, time: new Date(), note: drawing && isUnsaved(drawing) ? UNTIL_SAVED : "" };
}

export function saveCheckReport(): void {
  const { result, name } = redactionCheckStore.get();
  if (!result) return;
  const text = checkReportText(result, headOfReport(name, last?.drawing));
  downloadBlob(text, `${drawingBaseName(name)} redaction check.txt`, "text/plain", last?.drawing ?? null);
}

export async function saveCheckReportPdf(): Promise<void> {
  const { result, name } = redactionCheckStore.get();
  const drawing = last?.drawing ?? null; // the dialog may close meanwhile
  if (!result) return;
  const report = await checkReportPdf(result, headOfReport(name, drawing));
  const bytes = drawing?.lock ? await currentAdapter().lockBytes(report, drawing.lock) : report; // it quotes the drawing
  downloadBlob(bytes, `${drawingBaseName(name)} redaction check.pdf`, "application/pdf", drawing);
}
