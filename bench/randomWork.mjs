// What the programs share that work in the application at random.
import { spawnSync } from "node:child_process";

/** Numbers at random that are the same for the same seed. */
export function randomFrom(start) {
  let seed = start;
  function pick(below) {
    seed = (seed + 0x6d2b79f5) >>> 0;
    let mixed = Math.imul(seed ^ (seed >>> 15), seed | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    return ((mixed ^ (mixed >>> 14)) >>> 0) % below;
  }
  return { pick, oneOf: (list) => list[pick(list.length)] };
}

/** For the page. The panel may still be on its way: another press would close it. */
export const SHOW_COMMENTS = `(() => {
  const button = document.querySelector('button[aria-label="Comments"]');
  if (button.ariaPressed !== "true") button.click();
})()`;

/** Opens the thread of the markup that was drawn last. */
export async function openLastComment(app) {
  await app.evaluate(SHOW_COMMENTS);
  await app.waitFor(`document.querySelector(".comment") !== null`);
  await app.evaluate(`(() => {
    const last = [...document.querySelectorAll(".comment")].at(-1);
    if (!last.ariaCurrent) last.querySelector(".comment-main").click();
  })()`);
  await app.waitFor(`document.querySelector(".comment[aria-current] .thread") !== null`);
}

/** For the page: presses the last button of this name, and tells whether there is one. */
export const pressing = (name) => `(() => {
  const button = [...document.querySelectorAll("button")].findLast((one) => (one.ariaLabel ?? one.textContent).trim() === ${JSON.stringify(name)});
  button?.click();
  return button !== undefined;
})()`;

/** Everything that a PDF says, unpacked, with its wide texts as plain letters. */
function unpackedText(path) {
  const { stdout } = spawnSync("qpdf", ["--qdf", "--object-streams=disable", path, "-"], { maxBuffer: 2 ** 30 });
  return stdout.toString("latin1").replaceAll("\0", "").replaceAll("\\000", "");
}

/** Tells of a word whether the file holds it, however it writes texts. */
export function wordsIn(path) {
  const text = unpackedText(path);
  const hex = text.match(/<[\da-f]{8,}>/gi) ?? [];
  const fromHex = hex.map((one) => Buffer.from(one.slice(1, -1), "hex").toString("latin1").replaceAll("\0", ""));
  const all = `${text} ${fromHex.join(" ")}`;
  return (word) => all.includes(word);
}
