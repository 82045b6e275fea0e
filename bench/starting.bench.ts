import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { closeSync, mkdirSync, mkdtempSync, openSync, readlinkSync, readSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { startScreen } from "../scripts/appDriver.mjs";
import { screenLayout } from "../scripts/screenPicture.mjs";
import { bareBrowser, servePlainViewer } from "./bare-browser/bareBrowser";
import { medianOf, type Result } from "./timing";

const ROUNDS = 5;
/** A new profile takes longer, and browsers keep scripts compiled from the third start on. */
const WARM_UPS = 3;
const [WIDTH, HEIGHT] = [1440, 900];
/** Benches run from dist/bench. */
const ROOT = join(import.meta.dirname, "..", "..");
/** In the middle of the sheet, where nothing else ever lies. */
const WATCHED = { x: 400, y: 250, width: 640, height: 400 };
/** The picture is there for good when it has been still for so long. */
const STILL_MS = 1500;
/** The browser writes down what the page stores after 5 s, and the application is ended without a word. */
const STORED_MS = 6500;
const LONGEST_MS = 30_000;
/** Shares of the watched pixels: the pointer moves, and edges differ by a shade. */
const SAME = 0.003;
const PIXEL_BYTES = 4;
/** Where this is set, as on build machines, Node spends 35 ms of each start on certificates. A person's desktop has none. */
const NO_CERTIFICATES = { NODE_EXTRA_CA_CERTS: undefined };

/**
 * From the command to the sharp sample plan on the screen: the application, against a bare browser that shows the same
 * sheet by the renderer library alone, from a server that runs already, and against one that opens the file by itself. All
 * have been started before; the application keeps a picture of the plan from then on, and is measured without it, too.
 */
export async function run(argument?: string): Promise<Result[]> {
  const folder = mkdtempSync(join(tmpdir(), "quorvel-bench-"));
  const drawing = join(ROOT, "samples", "sample-plan.pdf");
  const screen = await Screen.open(folder);
  const plain = await servePlainViewer(ROOT, drawing);
  const application = [process.execPath, join(ROOT, "dist", "desktop", "main.cjs"), drawing];
  const again = makeUserData(folder, "again");
  const first = makeUserData(folder, "first");

  const times = { again: [] as number[], first: [] as number[], plain: [] as number[], ownViewer: [] as number[] };
  for (let round = 1 - WARM_UPS; round <= (Number(argument) || ROUNDS); round++) {
    const stillMs = round <= 0 ? STORED_MS : STILL_MS;
    const open = (userData: string) => {
      const variables = { QUORVEL_PDF_USER_DATA: userData };
      return screen.timeToPicture(application, join(userData, "browser"), variables, stillMs);
    };
    const openBare = (address: string, profile: string) =>
      screen.timeToPicture(bareBrowser(address, profile, WIDTH, HEIGHT), profile);
    await rm(join(first, "first-sheets"), { recursive: true, force: true });
    const taken = {
      again: await open(again),
      first: await open(first),
      plain: await openBare(plain.address, join(folder, "plain")),
      ownViewer: await openBare(pathToFileURL(drawing).href, join(folder, "own-viewer")),
    };
    if (round > 0) for (const name of ["again", "first", "plain", "ownViewer"] as const) times[name].push(taken[name]);
  }
  plain.close();
  screen.close();
  await rm(folder, { recursive: true, force: true, maxRetries: 10 }); // the browser writes for a moment longer
  const ours = medianOf(times.first);
  const reference = medianOf(times.plain);
  return [
    { name: "From the command to the sample plan, opened before", ours: medianOf(times.again), reference },
    { name: "From the command to the sample plan, opened for the first time", ours, reference },
    { name: "The same against the browser's own viewer", ours, reference: medianOf(times.ownViewer) },
  ];
}

/** A folder for the application's own files, in which its window fills the screen. */
function makeUserData(folder: string, name: string): string {
  const userData = join(folder, name);
  mkdirSync(userData);
  const place = { bounds: { x: 0, y: 0, width: WIDTH, height: HEIGHT }, maximized: false };
  writeFileSync(join(userData, "window-state.json"), JSON.stringify(place));
  return userData;
}

/** A screen without a monitor, whose pixels lie in a file. */
class Screen {
  readonly #process: ChildProcess;
  readonly #display: string;
  readonly #file: number;
  readonly #start: number;
  readonly #line: number;

  private constructor(process: ChildProcess, display: string, folder: string) {
    this.#process = process;
    this.#display = display;
    this.#file = openSync(join(folder, "Xvfb_screen0"), "r");
    const head = Buffer.alloc(80);
    readSync(this.#file, head, 0, head.length, 0);
    const { start, bytesPerLine } = screenLayout(head);
    this.#start = start;
    this.#line = bytesPerLine;
  }

  static async open(folder: string): Promise<Screen> {
    const { screen, display } = await startScreen(folder, WIDTH, HEIGHT);
    return new Screen(screen, display, folder);
  }

  /** Milliseconds from the command until the screen shows what it shows in the end. */
  async timeToPicture(
    [program, ...args]: string[],
    profile: string,
    variables: object = {},
    stillMs = STILL_MS,
  ): Promise<number> {
    const begun = performance.now();
    const env = { ...process.env, ...NO_CERTIFICATES, DISPLAY: this.#display, ...variables };
    const started = spawn(program, args, { stdio: "ignore", env });
    const pictures = [{ time: 0, pixels: this.#look() }];
    for (let now = 0; now < LONGEST_MS; now = performance.now() - begun) {
      const pixels = this.#look();
      const last = pictures[pictures.length - 1];
      if (!pixels.equals(last.pixels)) pictures.push({ time: now, pixels });
      else if (isDrawing(pixels) && now - last.time > stillMs) break;
      await wait(4);
    }
    started.kill();
    await once(started, "exit");
    while (isInUse(profile)) await wait(50);
    const final = pictures[pictures.length - 1].pixels;
    return pictures[pictures.findLastIndex(({ pixels }) => difference(pixels, final) > SAME) + 1].time;
  }

  close(): void {
    closeSync(this.#file);
    this.#process.kill();
  }

  #look(): Buffer {
    const { x, y, width, height } = WATCHED;
    const all = Buffer.alloc(this.#line * height);
    readSync(this.#file, all, 0, all.length, this.#start + y * this.#line);
    const rows = Array.from({ length: height / 4 }, (_, row) => {
      const start = row * 4 * this.#line + x * PIXEL_BYTES;
      return all.subarray(start, start + width * PIXEL_BYTES);
    });
    return Buffer.concat(rows);
  }
}

/** The browser's lock names its process, and may outlive it. */
function isInUse(profile: string): boolean {
  try {
    const id = readlinkSync(join(profile, "SingletonLock")).split("-").at(-1);
    process.kill(Number(id), 0);
    return true;
  } catch {
    return false;
  }
}

/** The share of pixels that differ by more than a shade. */
function difference(a: Buffer, b: Buffer): number {
  let differing = 0;
  for (let at = 0; at < a.length; at += PIXEL_BYTES) if (Math.abs(a[at] - b[at]) > 24) differing++;
  return (differing * PIXEL_BYTES) / a.length;
}

/** An empty window has hardly any dark pixels, and an empty screen nothing else. */
function isDrawing(pixels: Buffer): boolean {
  let dark = 0;
  for (let at = 0; at < pixels.length; at += PIXEL_BYTES) if (pixels[at] < 160) dark++;
  const share = (dark * PIXEL_BYTES) / pixels.length;
  return share > 0.02 && share < 0.5;
}
