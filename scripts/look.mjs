// npm run look -- drawing.pdf picture.png ["click 200 300; key ctrl+f; type hello"]
// Opens the real window on a virtual screen, does the steps, and saves what it shows. The steps may stand in a file,
// one a line.
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { resolve } from "node:path";
import { openApp } from "./appDriver.mjs";
import { buildIfChanged } from "./build.mjs";
import { encodePng } from "./screenPicture.mjs";
import { setUp } from "./setup.mjs";

const STEPS = {
  click: (app, x, y, button, count) => app.click(x, y, { button, count }),
  doubleclick: (app, x, y) => app.click(x, y, { count: 2 }),
  move: (app, x, y) => app.move(x, y),
  drag: (app, ...numbers) => app.drag(...pairs(numbers)),
  scroll: (app, x, y, direction, steps) => app.scroll(x, y, direction, steps),
  key: (app, name) => app.key(name),
  type: (app, ...words) => app.type(words.join(" ")),
  wait: (_, ms) => new Promise((done) => setTimeout(done, ms)),
  /** Saves a picture on the way. */
  picture: (app, path) => savePicture(app, path),
  /** Prints the value of an expression in the page. */
  evaluate: async (app, ...words) => console.log(await app.evaluate(words.join(" "))),
};

const fromUser = (path) => resolve(process.env.INIT_CWD ?? ".", path);
const [drawing, picture, script = ""] = process.argv.slice(2);
if (!drawing || !picture) {
  console.error(`npm run look -- drawing.pdf picture.png ["steps"]\nSteps: ${Object.keys(STEPS).join(", ")}`);
  process.exit(2);
}
setUp();
await buildIfChanged();
const app = await openApp({ files: [fromUser(drawing)] });
try {
  await app.stillPicture();
  for (const step of readSteps(script)) await takeStep(step);
  await savePicture(app, picture);
} finally {
  await app.close();
}

function readSteps(text) {
  const path = fromUser(text);
  const steps = text && existsSync(path) ? readFileSync(path, "utf8") : text;
  return steps
    .split(/[;\n]/)
    .map((step) => step.trim())
    .filter(Boolean);
}

async function takeStep(step) {
  const [name, ...words] = step.split(/\s+/);
  if (!STEPS[name]) throw new Error(`There is no step "${name}". There are: ${Object.keys(STEPS).join(", ")}.`);
  await STEPS[name](app, ...words);
}

async function savePicture(app, path) {
  writeFileSync(fromUser(path), encodePng(await app.stillPicture()));
}

function pairs(numbers) {
  return numbers.flatMap((x, index) => (index % 2 === 0 ? [[x, numbers[index + 1]]] : []));
}
