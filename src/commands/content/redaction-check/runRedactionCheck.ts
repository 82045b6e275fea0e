import { downloadBlob, drawingBaseName } from "@app/drawings/exporting/downloads";
import { Store } from "@app/state/store";
import { messageOf } from "@quorvel/core/messageOf";
import { sess } from "../../pages/command-frame/drawingBytes";
import type { UpdatedFile } from "../../pages/ranged/checkCopy";
import type { CheckArea, RedactionCheckResult } from "./redactionFindings";
import { checkReportPdf, checkReportText } from "./report";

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
  readonly areas: readonly CheckArea[];
  readonly areaTexts: readonly string[] | null;
}

let last: CheckInputs | null = null;
let runs = 0;

/** What was checked last, to check it again after a repair. */
export function lastCheckInputs(): CheckInputs | null {
  return last;
}

/** Checks a file, and shows the result. Of several runs only the last one is shown. */
export async function runRedactionCheck(
  read: () => Promise<Uint8Array | UpdatedFile>,
  inputs: CheckInputs,
  name: string,
): Promise<void> {
  last = inputs;
  const run = ++runs;
  redactionCheckStore.set({ open: true, running: true, result: null, name });
  const result = await check(read, inputs);
  if (run === runs) redactionCheckStore.set({ running: false, result });
}

async function check(
  read: () => Promise<Uint8Array | UpdatedFile>,
  { areas, areaTexts }: CheckInputs,
): Promise<RedactionCheckResult> {
  try {
    const { checkRedaction } = await import("./checkRedaction");
    return await checkRedaction(await read(), areas, areaTexts);
  } catch (error) {
    const limited = `the check could not finish: ${messageOf(error)}`;
    return { passed: false, findings: [], limited, notSearched: null, pagesChecked: 0, terms: 0 };
  }
}

/** The drawing in front as a save would write it now, without its password. */
export async function bytesToCheck(): Promise<Uint8Array | UpdatedFile> {
  const picture = await sess().takeSavePicture();
  const source = await sess().savedSource({ picture });
  if (source) {
    const { bytes } = picture;
    const baseSize = bytes instanceof Uint8Array ? bytes.length : bytes.size;
    const slice: UpdatedFile["slice"] = (start, end) => source.slice(start, end);
    return { size: source.size, slice, baseSize };
  }
  if (picture.drawing.lock) return sess().savePlainPdf({ picture, asSaved: true });
  return (await sess().savePdfReport({ picture })).bytes;
}

export function closeRedactionCheck(): void {
  redactionCheckStore.set({ open: false });
}

export function saveCheckReport(): void {
  const { result, name } = redactionCheckStore.get();
  if (!result) return;
  const text = checkReportText(result, name, new Date());
  downloadBlob(text, `${drawingBaseName(name)} redaction check.txt`, "text/plain");
}

export async function saveCheckReportPdf(): Promise<void> {
  const { result, name } = redactionCheckStore.get();
  if (!result) return;
  const bytes = await checkReportPdf(result, name, new Date());
  downloadBlob(bytes, `${drawingBaseName(name)} redaction check.pdf`, "application/pdf");
}
