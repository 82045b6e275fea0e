/*
 * Starts the built application through a driver and checks from outside what the page shows and
 * what reaches the disk. The tests run scripts in the page, press keys and drag, then read the
 * files. Those about crashes start the application twice with the same user data folder, the only
 * thing handed to the second start. Tests that could change a plan work on a copy of the sample.
 */
import { copyFile, mkdtemp, readdir, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeAll, describe, expect, test, vi } from "vitest";
import { missingForDriver, openApp } from "../../scripts/appDriver.mjs";
import { buildIfChanged } from "../../scripts/build.mjs";

const SAMPLE = join(import.meta.dirname, "..", "..", "samples", "sample-plan.pdf");

/**
 * Counts square annotations in the raw file. Latin-1 turns each byte into one character, so binary
 * parts do no harm to the search, and the word boundary keeps longer names from counting. No match
 * gives 0.
 */
async function rectanglesIn(path: string): Promise<number> {
  return (await readFile(path, "latin1")).match(/\/Subtype ?\/Square\b/g)?.length ?? 0;
}

const missing = missingForDriver();
// The title names what the driver lacks, so a skipped run tells its reason.
describe.skipIf(missing.length > 0)(`the whole application (needs ${missing.join(", ") || "nothing more"})`, () => {
  beforeAll(() => buildIfChanged(), 120_000);

  test("the page that tests build is the one that people start", async () => {
    const assets = join(import.meta.dirname, "..", "..", "dist", "page", "assets");
    // The part of the name after `application-` is not fixed, so the file is found by its pattern.
    const name = (await readdir(assets)).find((file) => /^application-.*\.js$/.test(file))!;
    // Made for its developers it would be twice as slow, and leave this out.
    expect(await readFile(join(assets, name), "utf8")).toContain("serviceWorker.register");
  });

  test("opens the sample plan, sharp at the window's pixel ratio", async () => {
    const app = await openApp({ files: [SAMPLE, "--force-device-scale-factor=2"], width: 1600, height: 1000 });
    // The lower half shows nothing but the sheet and what lies around it.
    await vi.waitFor(async () => {
      const { pixels } = await app.stillPicture();
      // Three bytes make a pixel, and the first of each is its red. A picture of 1600 by 1000 has
      // 4,800,000 bytes; the lower half starts at 2,400,000, a multiple of three, so the index
      // stays in step with the pixels.
      const sheet = pixels.subarray(pixels.length / 2).filter((_, index) => index % 3 === 0);
      // More than one pixel in a hundred must be dark. An empty sheet fails this and is looked at
      // again until the drawing appears or the time is up.
      expect(sheet.filter((red) => red < 100).length / sheet.length).toBeGreaterThan(0.01);
    }, 60_000);
    // Divides the pixels that a canvas holds by the width it is shown at, rounded to hundredths,
    // so 1.998 still counts as 2. Small canvases are left out.
    const ratios = await app.evaluate(`[...document.querySelectorAll("canvas")]
      .filter((canvas) => canvas.checkVisibility() && canvas.width > 600)
      .map((canvas) => Math.round((canvas.width / canvas.getBoundingClientRect().width) * 100) / 100)`);
    const wheel = 'new WheelEvent("wheel", { ctrlKey: true, bubbles: true, cancelable: true })';
    // `dispatchEvent` returns false when a listener has cancelled the event. That is the wanted
    // result: the page takes the wheel for itself, and the window is not enlarged.
    const enlargesWindow = await app.evaluate(`document.querySelector(".header").dispatchEvent(${wheel})`);
    await app.close();
    // Comparing sets also fails when no canvas was found, since an empty set is not the set of 2.
    expect(new Set(ratios as number[])).toEqual(new Set([2]));
    expect(enlargesWindow).toBe(false);
  }, 90_000);

  test("what was drawn a second before the application dies is there at the next start", async () => {
    const folder = await mkdtemp(join(tmpdir(), "quorvel-main-"));
    // The user data lies in the test's own folder, so the second start finds what the first one
    // kept and nothing from elsewhere.
    const [plan, userData] = [join(folder, "plan.pdf"), join(folder, "data")];
    await copyFile(SAMPLE, plan);
    const app = await openApp({ files: [plan], userData });
    await app.waitFor('document.querySelector(".page-nav") !== null', 60_000);
    await app.stillPicture();
    await app.key("r");
    await app.drag([400, 300], [450, 340], [500, 380]);
    // Either text will do, because the header may have moved on from one to the other between two
    // looks.
    await app.waitFor('/Unsaved|Draft kept/.test(document.querySelector(".header").textContent)', 30_000);
    await new Promise((done) => setTimeout(done, 1000));
    await app.crash();
    // The plan itself is still untouched, so the rectangle can come back only from the user data.
    expect(await rectanglesIn(plan)).toBe(0);

    // No file is named this time. The application has to bring the plan back by itself.
    const next = await openApp({ userData });
    await next.waitFor('document.body.textContent.includes("are back. Save to keep them.")', 60_000);
    await next.key("ctrl+s");
    // The key press does not wait for the file, hence the polling. Exactly one rectangle is
    // expected: it was neither lost nor restored twice.
    await expect.poll(() => rectanglesIn(plan), { timeout: 30_000 }).toBe(1);
    await next.close();
    await rm(folder, { recursive: true, force: true, maxRetries: 10 }); // the browser ends a moment later
  }, 240_000);

  test("changed pages and a drawing that was never saved are there after a crash", async () => {
    const folder = await mkdtemp(join(tmpdir(), "quorvel-main-"));
    const [plan, userData] = [join(folder, "plan.pdf"), join(folder, "data")];
    await copyFile(SAMPLE, plan);
    const app = await openApp({ files: [plan], userData });
    // Runs a command by typing its name into the dialog that the keys open. The focus must be
    // inside the dialog first, or the letters would reach the page, where a single "r" already
    // begins a rectangle.
    const run = async (command: string) => {
      await app.key("ctrl+shift+k");
      await app.waitFor('document.activeElement.closest("[role=dialog]") !== null', 30_000);
      await app.type(command);
      await app.stillPicture();
      await app.key("Return");
    };
    const isKept = 'document.querySelector(".header").textContent.includes("Draft kept")';
    await app.waitFor('document.querySelector(".page-nav") !== null', 60_000);
    await app.stillPicture();
    await run("Rotate page clockwise");
    await app.waitFor(isKept, 30_000);
    await run("One long page");
    // Looks for the button and clicks it in the same step. The check is repeated until the button
    // exists, and the true that follows the click ends the repeating.
    await app.waitFor(`(() => {
      const button = [...document.querySelectorAll("button")].find(({ textContent }) => textContent.startsWith("Stack "));
      button?.click();
      return button !== undefined;
    })()`);
    // Lists the titles of the unsaved tabs in sorted order, so their place in the window does not
    // matter. The long page comes first because a space sorts before a full stop.
    const areUnsaved = `[...document.querySelectorAll("[role=tab]:has(.unsaved)")]
      .map(({ title }) => title).sort().join() === "plan (long page).pdf,plan.pdf"`;
    // The crash has to wait for both: two unsaved tabs and the note that the draft is kept. The
    // long page has no file of its own to come back from.
    await app.waitFor(`${areUnsaved} && ${isKept}`, 60_000);
    await app.crash();

    const next = await openApp({ userData });
    await next.waitFor(areUnsaved, 60_000);
    await next.close();
    await rm(folder, { recursive: true, force: true, maxRetries: 10 });
  }, 240_000);

  test("a page that means harm gets refusals, and nothing is read or written", async () => {
    const folder = await mkdtemp(join(tmpdir(), "quorvel-main-"));
    const plan = join(folder, "plan.pdf");
    // Read before the application starts, to compare the plan byte for byte at the end.
    const before = await readFile(SAMPLE);
    await copyFile(SAMPLE, plan);
    const app = await openApp({ files: [plan] });
    // The list of recent files is filled while the drawing opens, so waiting for it keeps the
    // calls below from running ahead of the start.
    await app.waitFor("quorvelDesktop.recentFiles().then(({ length }) => length > 0)");
    await app.waitFor('document.title.startsWith("plan.pdf")'); // what the page tells by itself is told by then
    // A path is no token, whatever is sent beside it; a picked file is a number that the page was given.
    const wrong = [JSON.stringify(plan), "null", "{}", "[]", "-1", "NaN", '"__proto__"', '"x".repeat(1e6)'];
    // Each value goes through the same four calls with a reply, in a fixed order. As `saveAs` gets
    // the value in place of bytes, it returns null before any dialog could hold up the test.
    const answers = await app.evaluate(`(async () => {
      const { save, appendUpdate, readRange, saveAs, openRecent, reportState } = quorvelDesktop;
      const bytes = new Uint8Array(30);
      const seen = { size: ${before.length}, digest: "" };
      const answers = [];
      for (const value of [${wrong.join()}]) {
        answers.push(await save(value, bytes, seen), await appendUpdate(value, ${before.length}, bytes, seen));
        answers.push(await readRange(value, 0, 9, seen), await saveAs(value, value, value, value));
        openRecent(value);
        reportState(value);
        quorvelDesktop.openPicked(new File([bytes], ${JSON.stringify(plan)}));
      }
      return answers;
    })()`);
    // Collects the replies as text in a set, rejected calls by their message, so neither order nor
    // repetition counts. `String` is needed because `JSON.stringify` gives no text for undefined.
    const others = await app.evaluate(`(async () => {
      const { streamSave, folderOut, sideFolder, siblings, setMembers, batesIndex, ...shell } = quorvelDesktop;
      const made = new File(["%PDF"], ${JSON.stringify(plan)});
      const answers = new Set();
      const note = async (reply) => answers.add(String(JSON.stringify(await reply.catch((error) => error.message))));
      for (const value of [${wrong.join()}]) {
        await Promise.all([
          streamSave.append(value, new Uint8Array(9)), streamSave.end(value), streamSave.abort(value),
          folderOut.write(Array.isArray(value) ? null : value, value), folderOut.put(value, made),
          sideFolder.list(), sideFolder.size(value), sideFolder.read(value), sideFolder.write(value, value),
          siblings.list(value), setMembers.read(made, value), batesIndex.load(made), batesIndex.save(made, value),
        ].map(note));
        shell.shell(value);
        shell.saveSettings(value);
        shell.setTheme(value, value);
        shell.restartToUpdate(value);
      }
      const { ok, error } = await shell.printWebPage({ url: "http://[::ffff:169.254.169.254]/" });
      return [[...answers].sort(), ok, error];
    })()`);
    // In sorted order, as the script returns them. The comparison is exact, so one reply of any
    // other kind fails the test.
    const refusals = ['"not a side file"', '"not allowed"', "[]", "false", "null", "undefined"];
    expect(others).toEqual([refusals, false, "That address cannot be opened."]);
    const refusal = { ok: false, error: "This drawing has no file to save to. Use Save As." };
    // Eight values with four replies each make 32 answers: a refusal for saving and for appending,
    // null for reading and for saving as.
    expect(answers).toEqual(wrong.flatMap(() => [refusal, refusal, null, null]));
    // It would answer in the host's place at every start to come.
    const worker = 'navigator.serviceWorker.register("/service-worker.js").then(() => "taken", () => "refused")';
    expect(await app.evaluate(worker)).toBe("refused");
    expect(await app.evaluate("document.title")).toBe("Quorvel PDF");
    await app.close();
    expect((await readFile(plan)).equals(before)).toBe(true);
    // Catches files newly made beside the plan, which comparing its bytes would miss.
    expect(await readdir(folder)).toEqual(["plan.pdf"]);
    await rm(folder, { recursive: true });
  }, 60_000);
});
