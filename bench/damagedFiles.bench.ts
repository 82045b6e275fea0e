import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { isMainThread, parentPort, Worker, workerData } from "node:worker_threads";
import { damagedVariant, type Variant } from "./damaged/damage";
import { FIRST_LOOK, type Outcome, trySaving } from "./damaged/savingTrial";
import type { Result } from "./timing";

const MOST_BYTES = 1_000_000;
/** The longest that a step may take. */
const MOST_MS = 10_000;

interface Range {
  readonly folder: string;
  /** The first number, and the one behind the last. */
  readonly next: number;
  readonly end: number;
  /** Whether the files are damaged, or taken as they are. */
  readonly isDamaging: boolean;
}

type Message = { readonly number: number } & (
  | { readonly step: string }
  | { readonly outcome: Outcome }
  | { readonly fault: string }
);

/**
 * Damages the files of a folder, saves markups in them, and counts those that lost something or couldn't be saved.
 * `npm run bench damagedFiles "FOLDER 1000 7"` tries 1,000 variants from number 7 on, and with 0 each file as it is. Files
 * that show a fault are kept.
 */
export async function run(argument = "samples 20"): Promise<Result> {
  const [folder, count = "20", first = "0"] = argument.split(" ");
  const isDamaging = Number(count) > 0;
  const next = Number(first);
  const end = isDamaging ? next + Number(count) : namesIn(folder, false).length;
  const outcomes = new Map<string, number>();
  const kept = join(tmpdir(), "quorvel-damaged");
  const note = (outcome: string) => outcomes.set(outcome, (outcomes.get(outcome) ?? 0) + 1);
  const blame = (number: number, fault: string) => {
    note("faulty");
    const { name, bytes } = variantOf({ folder, next, end, isDamaging }, number);
    mkdirSync(kept, { recursive: true });
    writeFileSync(join(kept, name), bytes);
    console.error(`${join(kept, name)}: ${fault}`);
  };
  for (let left = next; left < end; ) {
    left = await tryFrom({ folder, next: left, end, isDamaging }, note, blame);
  }
  console.error([...outcomes].map(([outcome, times]) => `${times} ${outcome}`).join(", "));
  return {
    name: "Damaged files that lose something",
    ours: outcomes.get("faulty") ?? 0,
    reference: end - next,
    unit: "files",
  };
}

/** Tries variants in a thread of their own until one hangs it, and gives the number to go on from. */
function tryFrom(
  range: Range,
  note: (outcome: string) => void,
  blame: (number: number, fault: string) => void,
): Promise<number> {
  return new Promise((resolve) => {
    const worker = new Worker(import.meta.filename, { workerData: range });
    let current = range.next;
    let step: string | null = null;
    let timer: ReturnType<typeof setTimeout>;
    const stop = (fault: string) => {
      clearTimeout(timer);
      // What the renderer never shows isn't saved either.
      if (step === FIRST_LOOK) note("not shown");
      else blame(current, fault);
      worker.removeAllListeners();
      worker.terminate().then(() => resolve(current + 1));
    };
    const watch = () => {
      clearTimeout(timer);
      timer = setTimeout(() => stop(`hangs at "${step}"`), MOST_MS);
    };
    worker.on("message", (message: Message) => {
      current = message.number;
      step = "step" in message ? message.step : null;
      if ("step" in message) return watch();
      if ("outcome" in message) note(message.outcome);
      else blame(current, message.fault);
      watch();
    });
    worker.on("error", (error) => stop(`ends the process: ${error}`));
    worker.on("exit", () => {
      if (step !== null) return stop(`never ends "${step}"`);
      clearTimeout(timer);
      resolve(current + 1);
    });
  });
}

function namesIn(folder: string, isDamaging: boolean): string[] {
  const names = readdirSync(folder).filter((name) => name.endsWith(".pdf"));
  return isDamaging ? names.filter((name) => readFileSync(join(folder, name)).length <= MOST_BYTES) : names;
}

function variantOf({ folder, isDamaging }: Range, number: number): Variant {
  const names = namesIn(folder, isDamaging);
  const name = names[number % names.length];
  const bytes = new Uint8Array(readFileSync(join(folder, name)));
  return isDamaging ? damagedVariant(name, bytes, number) : { name, bytes };
}

async function tryAll(range: Range): Promise<void> {
  Object.assign(console, { log() {}, warn() {} }); // the libraries tell at length what is wrong with a file
  process.on("unhandledRejection", () => {}); // the renderer forgets some, which in a browser end nothing
  const tell = (message: Message) => parentPort!.postMessage(message);
  for (let number = range.next; number < range.end; number++) {
    try {
      const outcome = await trySaving(variantOf(range, number), (step) => tell({ number, step }));
      tell({ number, outcome });
    } catch (error) {
      tell({ number, fault: String(error) });
    }
  }
  process.exit();
}

if (!isMainThread) await tryAll(workerData);
