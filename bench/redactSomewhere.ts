/*
 * Runs one redaction inside the application at a place that a seed decides, and returns the saved
 * file with the words that lay there. A page and a word are drawn, an area is put around the word,
 * and markups with a secret text are laid across it before the area is redacted. The outcome is
 * read from two shared stores, the toast and the check's result, which are emptied first. So runs
 * must follow one another and not overlap.
 */
import { redactionCheckStore } from "@app/commands/content/redaction-check/runRedactionCheck";
import { applyRedactionMarks } from "@app/commands/content/redaction-marks/applying";
import { markTextForRedaction } from "@app/commands/content/redaction-marks/marks";
import { appStore } from "@app/state/app-store/appStore";
import { noteSaved } from "@app/state/drawing/changes";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { BLACK } from "@quorvel/core/geometry/colour";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { quadFromRect, rectFromQuad } from "@quorvel/core/geometry/quad";
import { rectCentre, rectContainsRect, rectWidth } from "@quorvel/core/geometry/rect";
import { decryptWithPassword } from "@quorvel/pdf/security/document-security/unlocking";
import { rangeQuads } from "@quorvel/text/page-text/text-selection/rangeQuads";
import { openInFrame, pause } from "./frame";

/**
 * Where saved is null, both word lists are empty, passed is false and told holds the one reason.
 */
export interface Redacted {
  /** What a save writes afterwards, in Base64; null when nothing was redacted. */
  readonly saved: string | null;
  /** Words of the page that lay whole under the area. */
  readonly pageWords: readonly string[];
  /** Words that only markups under the area had. */
  readonly markupWords: readonly string[];
  /**
   * Also false when the check gave no result in time; told then ends with "no answer".
   */
  readonly passed: boolean;
  /** What the check and the application said. */
  readonly told: readonly string[];
}

const DOT = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";
const LAST_PAGE = 5;
/** Of the shortest secret word. */
const WORD_WIDTH = 60;
const PATIENCE_MS = 60_000;

/** Opens a file, puts markups of every kind over a place of it, and redacts that place. The seed says where. */
export async function redactSomewhere(address: string, seed: number): Promise<Redacted> {
  // Page, word and margins are drawn from this one sequence in a fixed order. A draw added in
  // between changes the place that a known seed leads to.
  const random = randomFrom(seed);
  history.replaceState(null, "", "/"); // the data files of fonts lie beside the page
  const bytes = new Uint8Array(await (await fetch(address)).arrayBuffer());
  if (decryptWithPassword(bytes).status === "password") return unchanged("It opens only with a password.");
  const { adapter, drawing, close } = await openInFrame(bytes, `${seed}.pdf`);
  try {
    await adapter.settleBackgroundWork();
    const { backend, text } = adapter.engineHandles()!;
    // The index counts from 0 and stays below 5: a file of 12 pages gives 0 to 4, one of 2 pages
    // gives 0 or 1.
    const page = Math.floor(random() * Math.min(backend.pageCount, LAST_PAGE));
    const pageText = await text!.get(page);
    const words = [...pageText.text.matchAll(/[\p{L}\p{N}]{4,}/gu)].map(({ 0: word, index }) => {
      const quads = rangeQuads(pageText, { page, start: index, end: index + word.length });
      return { word, boxes: quads.map(rectFromQuad) };
    });
    // On a page without such words the index is 0 and finds nothing, so placeAround gets undefined
    // and chooses a free place.
    const area = placeAround(
      words[Math.floor(random() * words.length)]?.boxes[0],
      backend.geometry(page).cropBox,
      random,
    );
    const secret = `Zq${seed}x`;
    const markups = markupsOver(area, page, secret);
    adapter.annotationStore()!.add(markups);

    // Without this, the toast or result of an earlier redaction could be taken for this one's.
    redactionCheckStore.set({ result: null });
    appStore.set({ toast: null });
    const mark = markTextForRedaction(page, [quadFromRect(area)], "");
    await applyRedactionMarks(mark ? [mark] : []);
    const toast = appStore.get().toast?.text ?? "";
    if (!toast.startsWith("Redacted")) return unchanged(toast);
    // The result may come after applyRedactionMarks has returned, so it is polled for up to a
    // minute. Running out of time isn't an error: the defaults below then answer.
    for (const end = Date.now() + PATIENCE_MS; !redactionCheckStore.get().result && Date.now() < end; ) await pause(50);
    const { passed = false, findings = [], limited = "no answer" } = redactionCheckStore.get().result ?? {};
    const saved = await adapter.savePdf();
    // A word counts if all its boxes lie inside the area; one that is partly covered is left out.
    // The length is tested because every() is true for a word without boxes.
    return {
      saved: await base64Of(saved),
      pageWords: words
        .filter(({ boxes }) => boxes.length > 0 && boxes.every((box) => rectContainsRect(area, box)))
        .map(({ word }) => word),
      markupWords: markups.filter(({ subject }) => subject === "under").map(({ id }) => `${secret}${id}`),
      passed,
      told: [toast, ...findings.map(({ say, detail }) => say ?? detail), ...(limited ? [limited] : [])],
    };
  } finally {
    noteSaved(drawing, drawing.changes); // nobody is there to say whether to keep them
    await close();
  }
}

function unchanged(why: string): Redacted {
  return { saved: null, pageWords: [], markupWords: [], passed: false, told: [why] };
}

/** Around a word, or anywhere. */
function placeAround(word: Rect | undefined, sheet: Rect, random: () => number): Rect {
  const [width, height] = [sheet.x2 - sheet.x1, sheet.y2 - sheet.y1];
  // The zeros just complete the type and are replaced below. On a sheet 600 wide from 0, x1 stays
  // under 480, so even with the largest margin the area ends before 541.
  const from = word ?? {
    ...{ x1: sheet.x1 + random() * 0.8 * width, y1: sheet.y1 + random() * 0.8 * height },
    ...{ x2: 0, y2: 0 },
  };
  const [x2, y2] = word ? [word.x2, word.y2] : [from.x1 + 40, from.y1 + 12];
  // Drawn anew for each side: 0.5 to 20.5 across, and a quarter of that up and down. It is never
  // zero, so the box of the word lies wholly inside.
  const margin = () => 0.5 + random() * 20;
  return { x1: from.x1 - margin(), y1: from.y1 - margin() / 4, x2: x2 + margin(), y2: y2 + margin() / 4 };
}

/** Those with the subject "under" show something at the place. The others surround it. */
function markupsOver(area: Rect, page: number, secret: string): Annotation[] {
  const centre = rectCentre(area);
  // With an area from 100 to 160 across and 300 to 312 up, this reaches from 70 to 360 and from
  // 296 to 316.
  const wide: Rect = { x1: area.x1 - 30, y1: centre.y - 10, x2: area.x2 + 200, y2: centre.y + 10 };
  const even: Rect = { ...wide, x2: area.x2 + 30 };
  const common = { page, subject: "under" };
  const box = { ...common, box: wide, rotation: 0 };
  const font = { family: "Helvetica", size: 12, colour: BLACK };
  const text = { ...box, font, align: "left", verticalAlign: "middle", autoSize: "none", callout: null } as const;
  // One line: between two of them a low area would cover nothing.
  const times = Math.ceil((rectWidth(area) + 30) / WORD_WIDTH) + 1;
  // For an area 60 wide, times is 90 / 60 rounded up, plus 1, so 3: the text starts 30 before the
  // area and still runs past its end.
  const says = (id: string) => `${secret}${id} `.repeat(times).trim();
  const image = { mimeType: "image/png", dataBase64: DOT, pixelWidth: 1, pixelHeight: 1 } as const;
  const across = [
    { x: wide.x1, y: centre.y },
    { x: wide.x2, y: centre.y },
  ];
  // The id has to equal the word given to says, because markupWords is put together from the
  // secret and the id. The square carries no secret and another subject, so it isn't among those
  // words.
  return [
    createAnnotation("freetext", { id: "Box", ...text, kind: "plain", contents: says("Box") }),
    createAnnotation("freetext", { id: "Typed", ...text, kind: "typewriter", contents: says("Typed") }),
    createAnnotation("stamp", {
      id: "Stamp",
      ...box,
      box: even,
      name: `${secret}Stamp`,
      image: null,
      contents: says("Stamp"),
    }),
    createAnnotation("stamp", { id: "Photo", ...box, name: "Photo", image, contents: says("Photo") }),
    createAnnotation("text", {
      ...{ id: "Note", ...common, contents: says("Note"), position: { x: centre.x - 10, y: centre.y + 10 } },
      ...{ icon: "Comment", open: false, state: null, stateModel: null, count: null },
    }),
    createAnnotation("ink", { id: "Ink", ...common, strokes: [across], highlighter: false, contents: says("Ink") }),
    createAnnotation("highlight", { id: "High", ...common, quads: [quadFromRect(area)], contents: says("High") }),
    createAnnotation("square", { page, box: wide, rotation: 0, subject: "round", contents: "A frame" }),
  ];
}

/** The same numbers for the same seed. */
function randomFrom(seed: number): () => number {
  let state = seed * 2_654_435_761 + 1;
  return () => {
    // Products can pass 2^53 and get rounded, but in the same way each time, so a seed still
    // repeats. From a seed of 0 or more the result is at least 0 and below 1, which keeps the
    // indexes drawn with it inside their lists.
    state = (state * 1_103_515_245 + 12_345) % 2_147_483_648;
    return state / 2_147_483_648;
  };
}

async function base64Of(bytes: Uint8Array): Promise<string> {
  const url = await new Promise<string>((resolve) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.readAsDataURL(new Blob([bytes as BlobPart]));
  });
  // A data URL has its type before the first comma and the Base64 after it; Base64 itself has no
  // comma.
  return url.slice(url.indexOf(",") + 1);
}
