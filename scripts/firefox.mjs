// node scripts/firefox.mjs [pictures]: works the built page in the Firefox of this computer, from opening a drawing to
// signing it, and tells how each step went. With a folder it leaves a picture of each step there.
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { buildIfChanged } from "./build.mjs";
import { findProgram } from "./programs.mjs";
import { servePage } from "./servePage.mjs";
import { ROOT } from "./setup.mjs";

const FIREFOX = findProgram("firefox", "firefox-esr");
const LONGEST_MS = 60_000;
/** No hand gets from the keys to the mouse sooner. */
const TO_MOUSE_MS = 200;

const { default: puppeteer } = await import("puppeteer-core").catch(() => ({}));
if (!FIREFOX || !puppeteer) {
  const needed = FIREFOX ? "npm install --no-save puppeteer-core@24" : "apt-get install firefox-esr";
  console.error(`This needs Firefox, and a package that drives it: ${needed}`);
  process.exit(2);
}
const [pictures] = process.argv.slice(2);
if (pictures) mkdirSync(pictures, { recursive: true });
await buildIfChanged();
const address = await servePage(join(ROOT, "samples", "sample-plan.pdf"));
const browser = await puppeteer.launch({ browser: "firefox", executablePath: FIREFOX, headless: true });
const page = await browser.newPage();
await page.setViewport({ width: 1440, height: 900 });

/** Waits until the expression holds in the page. */
const until = (expression) => page.waitForFunction(expression, { timeout: LONGEST_MS, polling: 200 });
const press = (selector) => page.locator(selector).setTimeout(LONGEST_MS).click();
const fill = (selector, text) => page.locator(selector).setTimeout(LONGEST_MS).fill(text);

async function drag(...points) {
  const [[x, y], ...others] = points;
  await page.mouse.move(x, y);
  await page.mouse.down();
  for (const [toX, toY] of others) await page.mouse.move(toX, toY, { steps: 4 });
  await page.mouse.up();
}

async function keys(combination) {
  const [key, ...held] = combination.split("+").reverse();
  for (const name of held) await page.keyboard.down(name);
  await page.keyboard.press(key);
  for (const name of held) await page.keyboard.up(name);
}

/** As people do it who know a command by its name. */
async function command(name) {
  await keys("Control+Shift+K");
  await fill(".command-search input", name);
  await until(`document.querySelector(".command-search [aria-selected='true']")`);
  await page.keyboard.press("Enter");
  await wait(TO_MOUSE_MS);
}

const commentsAre = (count) => until(`document.querySelectorAll(".comments .comment").length === ${count}`);

const STEPS = {
  async open() {
    await page.goto(address);
    await until(`document.querySelector("h1.name")?.textContent.includes("sample-plan.pdf")`);
    await until(`document.querySelector(".page-nav input")?.value === "A-101"`);
    await command("Comments panel");
  },
  async draw() {
    await command("Rectangle");
    await drag([300, 250], [420, 330]);
    await commentsAre(1);
  },
  async measure() {
    await command("Length");
    await page.mouse.click(300, 400);
    await page.mouse.click(480, 400);
    await commentsAre(2);
    await until(
      `[...document.querySelectorAll(".comments .value")].some(({ textContent }) => / m$/.test(textContent))`,
    );
  },
  async type() {
    await command("Text");
    await drag([300, 500], [460, 540]);
    await page.keyboard.type("Check this door");
    await keys("Escape");
    await commentsAre(3);
    await until(`document.querySelector(".comments").textContent.includes("Check this door")`);
  },
  async comment() {
    if (!(await page.$(".thread"))) await press(".comments .comment:last-child .comment-main");
    await press(".thread [aria-label='Reply']");
    await page.keyboard.type("Done on site");
    await page.keyboard.press("Enter");
    await until(`document.querySelector(".thread").textContent.includes("Done on site")`);
  },
  async save() {
    await keys("Control+s");
    await until(`document.querySelector(".toast")?.textContent.startsWith("Saved to My documents")`);
  },
  async reload() {
    await page.reload();
    await until(`document.querySelector("h1.name")?.textContent.includes("sample-plan.pdf")`);
    await command("My documents");
    await press(".library ::-p-text(sample-plan.pdf)");
    await command("Comments panel");
    await commentsAre(3);
  },
  async search() {
    await keys("Control+f");
    await fill("[aria-label='Find text']", "foyer");
    await page.keyboard.press("Enter");
    await until(`/^1 of \\d/.test(document.querySelector(".search-panel .count")?.textContent)`);
  },
  async redact() {
    await command("Redaction panel");
    await fill("[aria-label='Words to redact']", "foyer");
    await page.keyboard.press("Enter");
    await until(`/found/.test(document.querySelector(".redaction-panel").textContent)`);
    await press("::-p-xpath(//section[@aria-label='Redaction']//button[normalize-space()='Redact'])");
    await press("dialog[open] .btn.danger");
    await until(
      `document.querySelector("dialog[open]")?.textContent.includes("Passed: nothing of the redacted content")`,
    );
    await press("dialog[open] .btn.primary");
  },
  async sign() {
    await command("Sign digitally");
    await fill("dialog[open] [aria-label='Certificate']", "test");
    await fill("dialog[open] [placeholder='Thandi Mokoena']", "Ada Lane");
    await fill("dialog[open] input[type='password']", "secret");
    await press("dialog[open] ::-p-text(Make test certificate)");
    await until(`document.querySelector(".toast")?.textContent.startsWith("Test certificate made")`);
    await press("dialog[open] ::-p-text(Trusted time stamp)");
    await press("dialog[open] .btn.primary");
    await until(`document.querySelector(".toast")?.textContent.startsWith("Signed copy downloaded")`);
  },
};

let failed = 0;
for (const [name, step] of Object.entries(STEPS)) {
  const start = Date.now();
  const fault = await step().catch((error) => error);
  if (pictures) await page.screenshot({ path: join(pictures, `${name}.png`) });
  console.log(
    `${name}: ${fault ? `FAILED, ${fault.message.split("\n")[0]}` : "done"} (${((Date.now() - start) / 1000).toFixed(1)} s)`,
  );
  if (fault) failed++;
}
await browser.close();
process.exit(failed === 0 ? 0 : 1);
