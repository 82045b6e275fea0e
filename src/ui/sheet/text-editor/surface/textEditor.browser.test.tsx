/*
 * Runs the rich text editor in a real browser, with real keys and clicks, against a fake adapter
 * over an annotation store. Most of the tests add a text box, start its editing, wait for the
 * surface to take the focus, type, and then end the editing by Escape, a click elsewhere or
 * endTextEdit. What counts is the record left in the store, so the checks wait until the editing
 * has ended or the record has changed. The store and the React root are made anew for each test.
 */
import "@app/widgets/look";
import { appStore } from "@app/state/app-store/appStore";
import { isUnsaved } from "@app/state/drawing/changes";
import { makeDrawing } from "@app/state/drawing/drawing";
import { setFrontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { markupsAsTyped } from "@app/state/drawing/typing";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { endTextEdit, startTextEdit, textEditState } from "@app/state/textEditing";
import type { FreeTextMarkup } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation, type NewMarkup } from "@quorvel/annotations/model/operations/createAndUpdate";
import { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import { richRunsOf } from "@quorvel/annotations/rich-text/runs/styledToRuns";
import { runsToRichText } from "@quorvel/annotations/rich-text/runs/writeRuns";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { RichTextEditor } from "./RichTextEditor";

const PAGE = { x1: 0, y1: 0, x2: 500, y2: 500 };
let store: AnnotationStore;
let root: Root;
let host: HTMLElement;

beforeEach(async () => {
  await page.viewport(900, 700);
  store = new AnnotationStore();
  setCurrentAdapter(
    fakeAdapter({
      // Read at each call, so a test can put a drawing's own store in the place of this one.
      annotationStore: () => store,
      // Page y runs up and window y runs down: the text box corner at 100, 400 lands at 150, 150.
      pdfToClient: (_page, x, y) => ({ x: 50 + x, y: 550 - y }),
      pageBoxes: () => ({ crop: PAGE, trim: null, art: null, bleed: null, rotation: 0 }),
      editMarkupStyles(ids, { bold, fontSize }) {
        for (const id of ids) {
          store.update(id, (markup) => {
            const { font } = markup as FreeTextMarkup;
            // Bold is compared with undefined so that false can switch it off.
            const changed = { ...font, ...(bold !== undefined && { bold }), ...(fontSize && { size: fontSize }) };
            return { ...(markup as FreeTextMarkup), font: changed };
          });
        }
      },
    }),
  );
  host = document.createElement("div");
  // The first child gives the tests something to click outside the text; the empty second one
  // holds the React root.
  host.innerHTML =
    '<div class="viewport-room" style="position: fixed; inset: 0"><button type="button">Elsewhere</button></div><div></div>';
  document.body.append(host);
  root = createRoot(host.lastElementChild!);
  root.render(<RichTextEditor />);
});
afterEach(() => {
  // The editing state lives outside the React tree, so unmounting alone is not relied on to end
  // it.
  endTextEdit();
  root.unmount();
  host.remove();
  appStore.reset();
});

/**
 * The given fields come last and so win over the defaults, which make a box of 150 by 50.
 */
function addText(fields: Partial<NewMarkup<"freetext">> = {}): string {
  const [{ id }] = store.add(
    createAnnotation("freetext", {
      page: 0,
      box: { x1: 100, y1: 350, x2: 250, y2: 400 },
      rotation: 0,
      kind: "plain",
      callout: null,
      font: { family: "Helvetica", size: 12, colour: { r: 224, g: 32, b: 32, a: 1 } },
      align: "left",
      verticalAlign: "top",
      autoSize: "auto",
      ...fields,
    }),
  ) as [FreeTextMarkup];
  return id;
}

/**
 * Keys go to whatever has the focus, so a test may type only once the surface has it.
 */
async function open(fields: Partial<NewMarkup<"freetext">> = {}, fresh = false): Promise<string> {
  const id = addText(fields);
  startTextEdit(id, fresh);
  await vi.waitFor(() => expect(document.activeElement).toBe(surface()));
  return id;
}

/**
 * Looked up anew at each call, as the element goes away when the editing ends.
 */
const surface = () => document.querySelector<HTMLElement>(".surface");
const stored = (id: string) => store.get(id) as FreeTextMarkup;
const leave = () => userEvent.click(page.getByText("Elsewhere"));
/**
 * Bold runs are put between asterisks to keep the expected values short; null means that the text
 * has no rich runs.
 */
const runs = (id: string) => richRunsOf(stored(id))?.map(({ text, bold }) => (bold ? `*${text}*` : text)) ?? null;

test("what is typed before the editor shows stands in it", async () => {
  // Takes the editor away, so the first keys are typed while there is no surface to receive them.
  root.render(null);
  const id = addText();
  // Stands for shortcuts that listen on the window. The count of 0 at the end shows that no typed
  // key got through to it.
  const tools = vi.fn();
  window.addEventListener("keydown", tools);
  startTextEdit(id, true);
  await userEvent.keyboard("Area");
  root.render(<RichTextEditor />);
  await vi.waitFor(() => expect(surface()?.textContent).toBe("Area"));
  await userEvent.keyboard(" 2");
  endTextEdit();
  window.removeEventListener("keydown", tools);
  expect([stored(id).contents, tools.mock.calls.length]).toEqual(["Area 2", 0]);
});

test("what is typed is stored when one clicks away, with the box that it needs", async () => {
  const id = await open({ contents: "Door" });
  const { box } = stored(id);
  await userEvent.keyboard(" 12 is wider than the plan says{Enter}and higher{Enter}");
  await leave();
  await vi.waitFor(() => expect(textEditState().id).toBeNull());
  expect(stored(id).contents).toBe("Door 12 is wider than the plan says\nand higher\n");
  // The upper left corner stays where it was. It is x1 and y2, because page y runs up; the box
  // grows to the right and down.
  expect([stored(id).box.x1, stored(id).box.y2]).toEqual([box.x1, box.y2]);
  expect(stored(id).box.x2).toBeGreaterThan(box.x2);
  expect(surface()).toBeNull();
});

test("saves have what is typed so far, also by an input method, and the text box changes once the typing ends", async () => {
  const drawing = makeDrawing({ name: "plan.pdf", bytes: new Uint8Array(), pageIds: ["1"] });
  // The helpers and the adapter read this variable, so from here on they work on the drawing's
  // markups.
  ({ store } = drawing);
  await inTurn(async (turn) => setFrontDrawing(drawing, turn));
  const saved = () => markupsAsTyped(drawing).map(({ contents }) => contents);
  const id = await open({ contents: "" }, true);
  // A new text box without text is left out of what would be saved.
  expect(saved()).toEqual([]);
  await userEvent.keyboard("Door ");
  // The typed text is already in what would be saved, while the record in the store still waits
  // for the end.
  expect([saved(), isUnsaved(drawing), stored(id).contents]).toEqual([["Door "], true, ""]);
  // The insertion comes between start and end of a composition, and the save must hold it before
  // the composition is over.
  surface()!.dispatchEvent(new CompositionEvent("compositionstart"));
  document.execCommand("insertText", false, "みち");
  expect(saved()).toEqual(["Door みち"]);
  surface()!.dispatchEvent(new CompositionEvent("compositionend"));
  // Taken before the end and compared after it: a save in the middle of typing has the same
  // rectangle as the finished text.
  const box = markupsAsTyped(drawing)[0].rect;
  endTextEdit();
  expect([stored(id).contents, stored(id).rect]).toEqual(["Door みち", box]);
  await inTurn(async (turn) => setFrontDrawing(null, turn));
});

test("an empty text box stays only if it was there before", async () => {
  const fresh = await open({}, true);
  // Spaces alone count as empty, so the new text box is removed.
  await userEvent.keyboard("  {Escape}");
  await vi.waitFor(() => expect(store.has(fresh)).toBe(false));
  const old = await open({ contents: "a" });
  await userEvent.keyboard("{Backspace}{Escape}");
  await vi.waitFor(() => expect(stored(old).contents).toBe(""));
});

test("a text that would leave the page wraps at its edge", async () => {
  const id = await open({ box: { x1: 380, y1: 380, x2: 450, y2: 400 } });
  await userEvent.keyboard("a long remark about the lintel over the door{Escape}");
  // The box starts at 380 and has 120 left to the page edge. Once its width is capped there, it no
  // longer sizes itself to the text.
  await vi.waitFor(() => expect(stored(id).autoSize).toBe("none"));
  expect(stored(id).box.x2).toBeLessThanOrEqual(PAGE.x2);
});

test("a backspace on the empty last line takes that line away", async () => {
  const id = await open({ contents: "a" });
  await userEvent.keyboard("{Enter}b{Backspace}");
  // The surface shows two newlines for one empty last line: a single further backspace leaves just
  // the a.
  expect(surface()!.textContent).toBe("a\n\n");
  await userEvent.keyboard("{Backspace}{Escape}");
  await vi.waitFor(() => expect(stored(id).contents).toBe("a"));
});

test("selected characters get a style of their own, and undo takes it back", async () => {
  const id = await open({ contents: "one two" });
  // The caret starts at the end, so three steps to the left select "two".
  await userEvent.keyboard("{Shift>}{ArrowLeft}{ArrowLeft}{ArrowLeft}{/Shift}{Control>}b{/Control}");
  expect(document.querySelector("[data-run]")?.textContent).toBe("two");
  await userEvent.keyboard("{Control>}z{/Control}");
  expect(document.querySelector("[data-run]")).toBeNull();
  // Redo brings the bold back, the arrow drops the selection at its end, and the x typed there
  // takes on the bold of the run before it.
  await userEvent.keyboard("{Control>}y{/Control}{ArrowRight}x{Escape}");
  await vi.waitFor(() => expect(runs(id)).toEqual(["one ", "*twox*"]));
});

test("without a selection the whole text changes, and undo brings back the deleted text with its style", async () => {
  const contents = "one two";
  const richContents = runsToRichText([{ text: "one " }, { text: "two", bold: true }]);
  const id = await open({ contents, richContents });
  // Three backspaces delete "two" and one undo returns it whole, so they count as a single step.
  await userEvent.keyboard("{Backspace}{Backspace}{Backspace}{Control>}z{/Control}");
  expect(document.querySelector("[data-run]")?.textContent).toBe("two");
  await userEvent.click(page.getByRole("button", { name: "Font size" }));
  await userEvent.click(page.getByRole("button", { name: "24 pt" }));
  // With nothing selected the font of the record changes at once, before the editing ends, and the
  // undo below reaches that change too.
  expect(stored(id).font.size).toBe(24);
  expect(document.activeElement).toBe(surface());
  await userEvent.keyboard("{Control>}z{/Control}");
  expect(stored(id).font.size).toBe(12);
  await userEvent.keyboard("{Escape}");
  await vi.waitFor(() => expect(runs(id)).toEqual(["one ", "*two*"]));
});

test("pasted text comes without styles, each paste as a step", async () => {
  const id = await open();
  const paste = (text: string) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/plain", text);
    clipboardData.setData("text/html", `<b>${text}</b>`);
    // A dispatched paste event makes the browser insert nothing by itself, so text that appears
    // was put in by the editor.
    surface()!.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
  };
  paste("first\r\n");
  paste("second");
  // The carriage return is dropped and only the newline stays.
  expect(surface()!.textContent).toBe("first\nsecond");
  await userEvent.keyboard("{Control>}z{/Control}{Escape}");
  await vi.waitFor(() => expect(stored(id).contents).toBe("first\n"));
});

test("a text that is only looked at stays the same record", async () => {
  const richContents = runsToRichText([{ text: "one " }, { text: "two", bold: true }]);
  const id = await open({ contents: "one two", richContents, autoSize: "none" });
  const before = stored(id);
  await userEvent.keyboard("{Escape}");
  await vi.waitFor(() => expect(textEditState().id).toBeNull());
  // Compares identity, not content: even writing back equal values would put a new record here and
  // fail.
  expect(stored(id)).toBe(before);
});

test("a text that is only looked at keeps what a colleague makes of it meanwhile, and its own hyphens", async () => {
  // The non-breaking hyphen has to come through as it is, not as a plain one.
  const id = await open({ contents: "D\u20111", autoSize: "none" });
  await userEvent.keyboard("{Escape}");
  await vi.waitFor(() => expect(textEditState().id).toBeNull());
  expect(stored(id).contents).toBe("D\u20111");
  startTextEdit(id, false);
  await vi.waitFor(() => expect(document.activeElement).toBe(surface()));
  // The record changes under an open editor in which nothing is typed. Closing it must not write
  // the older text back.
  store.update(id, { contents: "Door 12" });
  await userEvent.keyboard("{Escape}");
  await vi.waitFor(() => expect(textEditState().id).toBeNull());
  expect(stored(id).contents).toBe("Door 12");
});
