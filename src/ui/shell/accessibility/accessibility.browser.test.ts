/*
 * Tries the aids for keyboard and screen reader in a real browser, on a small page with a toolbar,
 * a drawing and a card. A test moves the focus, presses keys or changes the store, then looks at
 * what has the focus, what the live region says, or which pointer events reached the drawing. The
 * aids often answer a moment later, so tests wait for what should come, and pause for a fixed time
 * before they check that something did not happen.
 */
import { installRovingTabIndex } from "@app/widgets/view-aids/rovingTabIndex";
import "@app/widgets/look";
import { testRow } from "@app/markuplist/table-model/testRow";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { noteChange } from "@app/state/drawing/changes";
import { makeDrawing } from "@app/state/drawing/drawing";
import { setFrontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { askOnSheet } from "@app/state/sheetAsk";
import { typeAhead } from "@app/state/typeAhead";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { keepFieldsWhileAway } from "./fieldsWhileAway";
import { installFocusKeeper } from "./focusKeeper";
import { installKeyboardDrawing } from "./keyboardDrawing";
import { installLiveRegion, ocrAnnouncement } from "./liveRegion";
import { installPageGroupLabels } from "./pageGroupLabels";
import { installSkipLink } from "./skipLink";

/**
 * Undoes what was installed. A test may add its own, and afterEach runs and empties the list, so
 * nothing is undone twice.
 */
const offs: (() => void)[] = [];
let host: HTMLElement;

beforeEach(() => {
  host = document.createElement("div");
  // The scrolling div is a direct child of the viewport and has tabindex 0, which is how the
  // drawing's input is found. The card is a dialog without aria-modal, so it doesn't count as an
  // open layer. The disabled button and the popover are there for the arrow keys to pass over.
  host.innerHTML = `
    <div role="toolbar" aria-label="Tools">
      <button>One</button><button disabled>Two</button><button>Three</button>
      <div popover><button>Inside</button></div>
    </div>
    <main class="stage" style="position: fixed; inset: 100px 0 0 0">
      <section class="viewport" data-testid="viewport" style="height: 100%">
        <div tabindex="0" style="height: 100%; overflow: scroll"><div class="page" data-page="1" style="height: 90%">Sheet</div></div>
      </section>
      <div role="dialog" aria-label="A card"></div>
    </main>`;
  document.body.append(host);
  const pages = [1, 2].map((number) => ({ number, width: 9, height: 9, label: "" }));
  appStore.set({ doc: { phase: "ready", name: "plan.pdf", error: null, pages }, tool: "length" });
  installSkipLink();
  installKeyboardDrawing();
  offs.push(installLiveRegion(), installRovingTabIndex(), installPageGroupLabels(), installFocusKeeper());
});
afterEach(() => {
  for (const off of offs.splice(0)) off();
  host.remove();
  appStore.reset();
});

/**
 * Looks the region up at each call rather than keeping the element, and throws if there is none.
 */
const spoken = () => document.querySelector('[data-testid="live-region"]')!.textContent;
/**
 * Names what has the focus by its text: "Sheet" means the drawing's input, which holds nothing but
 * that page. An input element has no such text, so tests compare it as an element.
 */
const focused = () => document.activeElement!.textContent!.trim();

test("a toolbar is one tab stop with arrow keys inside, and what opens from it keeps its own", async () => {
  // In document order: One, Two, Three, Inside. The null shows that the button in the popover was
  // left alone.
  const buttons = () => Array.from(host.querySelectorAll("button"), (button) => button.getAttribute("tabindex"));
  await vi.waitFor(() => expect(buttons()).toEqual(["0", "-1", "-1", null]));
  host.querySelector("button")!.focus();
  await userEvent.keyboard("{ArrowRight}");
  // Two is disabled and passed over. The next arrow goes round from the last button to the first.
  expect([focused(), buttons()]).toEqual(["Three", ["-1", "-1", "0", null]]);
  await userEvent.keyboard("{ArrowRight}");
  expect(focused()).toBe("One");
  await userEvent.keyboard("{Escape}");
  await vi.waitFor(() => expect(focused()).toBe("Sheet"));
  // The next key may be there before the drawing has the focus, and open a field.
  const [first] = host.querySelectorAll("button");
  first!.focus();
  // Sent directly rather than through userEvent, so that the field below can take the focus before
  // Escape has moved it to the drawing. The pause then gives that move time to come, and it must
  // leave the field alone.
  first!.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true }));
  const field = document.createElement("input");
  host.append(field);
  field.focus();
  await new Promise((done) => setTimeout(done, 20));
  expect(document.activeElement).toBe(field);
});

test("when what has the focus goes or hides, those who work by keyboard are not lost", async () => {
  const [first] = host.querySelectorAll("button");
  const panel = document.createElement("div");
  panel.innerHTML = "<input><button>Close</button>";
  host.append(panel);
  first!.focus();
  // Goes through both controls and ends on Close. When the panel goes, the input is gone as well,
  // so the focus has to go back past both to the toolbar's button.
  for (const control of panel.querySelectorAll<HTMLElement>("input, button")) control.focus();
  // Shift alone changes nothing on the page; it makes sure that a key was pressed before the focus
  // is lost.
  await userEvent.keyboard("{Shift}");
  panel.remove();
  await vi.waitFor(() => expect(document.activeElement).toBe(first));
  // From here each step takes away the place that had the focus: with the toolbar hidden it goes
  // to the drawing, with the stage hidden to the current entry of the navigation, and with no
  // drawing on the stage to the button that stands there instead.
  first!.parentElement!.style.display = "none";
  host.append(document.createElement("p"));
  await vi.waitFor(() => expect(focused()).toBe("Sheet"));
  host.querySelector<HTMLElement>(".stage")!.style.visibility = "hidden";
  panel.innerHTML = "<nav><button aria-current='page'>Home</button></nav>";
  host.append(panel);
  await vi.waitFor(() => expect(focused()).toBe("Home"));
  const stage = host.querySelector<HTMLElement>(".stage")!;
  stage.style.visibility = "";
  stage.innerHTML = "<button>Open PDF</button>"; // the drawing that was asked for can't be opened
  panel.remove();
  await vi.waitFor(() => expect(focused()).toBe("Open PDF"));
});

test("from the home area the keys go back to the drawing, not to the button that leads there", async () => {
  const stage = host.querySelector<HTMLElement>(".stage")!;
  const bar = document.createElement("div");
  bar.className = "appbar";
  bar.innerHTML = "<button class='home'>Home</button>";
  host.append(bar);
  // Once the focus stays on the Home button, and once it moves into the area and is lost with it.
  // Both have to end at the drawing.
  for (const isInside of [false, true]) {
    bar.querySelector("button")!.focus();
    stage.style.visibility = "hidden";
    const area = document.createElement("main");
    area.innerHTML = "<button>Back</button>";
    host.append(area);
    // Long enough to show that hiding the stage doesn't take the focus from a button that is still
    // there.
    await new Promise((done) => setTimeout(done, 60));
    expect(focused()).toBe("Home");
    if (isInside) area.querySelector("button")!.focus();
    stage.style.visibility = "";
    area.remove();
    await vi.waitFor(() => expect(focused()).toBe("Sheet"));
  }
  // The drawing may show before the area goes.
  bar.querySelector("button")!.focus();
  // The stage is visible again by now. Home had the focus just before this button and still
  // exists, so it would be the nearest way back, but the drawing is expected.
  const plan = host.appendChild(document.createElement("button"));
  plan.focus();
  plan.remove();
  await vi.waitFor(() => expect(focused()).toBe("Sheet"));
});

test("the first key after the start is the drawing's, unless it leads to the controls", async () => {
  // Nothing in the new page has been focused yet, and a key that does nothing by itself is enough
  // to bring the focus to the drawing.
  await userEvent.keyboard("{Control}");
  expect(focused()).toBe("Sheet");
});

test("a control that is switched off after it was reached by Tab gives the keys to the drawing", async () => {
  const [first, , third] = host.querySelectorAll("button");
  first!.focus();
  await userEvent.keyboard("{Tab}");
  // The toolbar is one tab stop, so Tab doesn't lead from One to Three; the focus is set by hand
  // after a real Tab.
  third!.focus();
  third!.disabled = true;
  host.append(document.createElement("p")); // what the next drawing brings
  await vi.waitFor(() => expect(focused()).toBe("Sheet"));
});

test("who works in a panel stays there when what had the focus goes", async () => {
  const panel = document.createElement("aside");
  panel.className = "panel";
  panel.innerHTML = "<h2 tabindex='-1'>Comments</h2><button>First</button><button>Last</button>";
  host.append(panel);
  const [first, last] = panel.querySelectorAll("button");
  host.querySelector("button")!.focus();
  first!.focus();
  last!.focus();
  // The toolbar's button had the focus before the panel, yet the panel's other button is expected.
  // Once that goes too, only the heading is left, which can take the focus because of its tabindex
  // of -1.
  last!.remove();
  await vi.waitFor(() => expect(focused()).toBe("First"));
  first!.remove();
  await vi.waitFor(() => expect(focused()).toBe("Comments"));

  panel.insertAdjacentHTML("beforeend", "<ul><li><button>Card</button><input></li></ul><button>Redact</button>");
  const field = panel.querySelector("input")!;
  field.focus();
  // Card shares the list item with the field, so it comes before Redact, which stands outside the
  // list.
  field.remove();
  await vi.waitFor(() => expect(focused()).toBe("Card"));
  // A question came between, and its answer took away the button that had led to it.
  host.querySelector("button")!.focus();
  // Redact, the button after the list. It goes before the question does, so when the question
  // closes there is no opener to return to, and the focus belongs in the panel, not on the
  // toolbar's button that was focused earlier.
  const opener = panel.querySelector<HTMLElement>("ul + button")!;
  opener.focus();
  const question = host.appendChild(document.createElement("button"));
  question.focus();
  opener.remove();
  question.remove();
  await vi.waitFor(() => expect(focused()).toBe("Card"));
});

test("a panel's control that is switched off for its own work has the focus again afterwards", async () => {
  const panel = document.createElement("aside");
  panel.className = "panel";
  panel.innerHTML = "<h2 tabindex='-1'>Layers</h2><button aria-label='Move up'>Move up</button>";
  host.append(panel);
  const button = panel.querySelector("button")!;
  button.focus();
  await userEvent.keyboard("{Enter}");
  // The heading keeps the place while the button is off, and the button has the focus back once it
  // is on.
  button.disabled = true;
  await vi.waitFor(() => expect(focused()).toBe("Layers"));
  button.disabled = false;
  await vi.waitFor(() => expect(focused()).toBe("Move up"));
  await userEvent.keyboard("{Enter}");
  button.disabled = true;
  await vi.waitFor(() => expect(focused()).toBe("Layers"));
  // A new element with the same label takes the old one's place, so it can't be recognised as the
  // same object. Its text differs from its label to show that the new one got the focus.
  button.replaceWith(Object.assign(document.createElement("button"), { ariaLabel: "Move up", textContent: "Again" }));
  await vi.waitFor(() => expect(focused()).toBe("Again"));
});

test("a drawing that is opened by a key gets the focus once it is there", async () => {
  const { doc } = appStore.get();
  const offer = document.createElement("button");
  host.querySelector(".stage")!.append(offer);
  host.querySelector("button")!.focus();
  offer.focus();
  // While the drawing loads, the focus is left on the body, although the toolbar's button had it
  // before and is still there. Only when the phase is ready again does the drawing get it.
  appStore.set({ doc: { ...doc, phase: "loading" } });
  offer.remove();
  await new Promise((resolve) => setTimeout(resolve, 60));
  expect(document.activeElement).toBe(document.body);
  appStore.set({ doc });
  host.append(document.createElement("p"));
  await vi.waitFor(() => expect(focused()).toBe("Sheet"));
});

test("Tab goes on past the last control", async () => {
  const [first] = host.querySelectorAll("button");
  first!.focus();
  // A key event made by script moves no focus, so the blur stands in for Tab leaving the page. The
  // focus must then not be fetched back.
  first!.dispatchEvent(new KeyboardEvent("keydown", { key: "Tab", bubbles: true }));
  first!.blur();
  await new Promise((resolve) => setTimeout(resolve, 60));
  expect(document.activeElement).toBe(document.body);
});

test("a shape that is drawn from corner to corner is held between its two points", async () => {
  // The toolbar's current button has tabindex 0 too, hence the exclusion.
  const input = host.querySelector<HTMLElement>("[tabindex='0']:not(button)")!;
  const sent: string[] = [];
  for (const type of ["pointerdown", "pointerup", "pointercancel"]) {
    // Keeps what follows "pointer": "down", "up" or "cancel".
    input.addEventListener(type, () => sent.push(type.slice("pointer".length)));
  }
  appStore.set({ tool: "rectangle" });
  // F6 goes to the drawing, the first Space begins keyboard drawing and the second presses the
  // pointer. The arrow key moves on with the pointer still down, so no "up" has come yet.
  await userEvent.keyboard("{F6}  {ArrowRight}");
  expect(sent).toEqual(["down"]);
  await userEvent.keyboard(" ");
  expect(sent).toEqual(["down", "up"]);
  await userEvent.keyboard(" {Escape}");
  // Takes everything out of the list and leaves aside the "down" and "up" of the first shape.
  // Escape gives up a shape that is held.
  expect(sent.splice(0).slice(2)).toEqual(["down", "cancel"]);
  appStore.set({ tool: "cloudPlus" });
  await userEvent.keyboard(" ".repeat(4)); // begins, two corners, and the place of the text
  // The corners share one press, down at the first and up at the second. The text's place is a
  // press and release of its own.
  expect(sent).toEqual(["down", "up", "down", "up"]);
  await userEvent.keyboard("{Escape}");

  sent.length = 0;
  appStore.set({ tool: "ink" });
  // The second Space starts a stroke that is held. Changing the tool cancels it but leaves
  // keyboard drawing on, so the next single Space already places a point of the line, down and up
  // at once.
  await userEvent.keyboard("  ");
  appStore.set({ tool: "line" }); // the stroke goes with its tool
  await userEvent.keyboard(" {Escape}");
  expect(sent).toEqual(["down", "cancel", "down", "up"]);

  appStore.set({ tool: "select" });
  const endAsk = askOnSheet("box"); // for something else than a tool
  sent.length = 0;
  // A box is held between its corners like a rectangle, even with the select tool. When the
  // question ends, the cross goes with it.
  await userEvent.keyboard("  {ArrowRight} ");
  expect(sent).toEqual(["down", "up"]);
  endAsk();
  expect(document.querySelector(".kbd-draw-cursor")).toBeNull();

  const endPlace = askOnSheet("place"); // for one signature
  // The question ends during the very press that answers it, and keyboard drawing has to switch
  // itself off and say so.
  input.addEventListener("pointerdown", endPlace, { once: true });
  await userEvent.keyboard("  ");
  await vi.waitFor(() => expect(spoken()).toContain("Keyboard drawing off."));
});

test("the keys go to the drawing when something asks for a place there, unless it was a bar's tool", async () => {
  host.insertAdjacentHTML("beforeend", "<button>Crop</button>");
  // The first button belongs to the toolbar and keeps the focus. The last is Crop, outside any
  // bar, from where the focus goes to the drawing.
  const buttons = [...host.querySelectorAll<HTMLElement>("button:enabled")];
  const input = host.querySelector<HTMLElement>("[tabindex='0']:not(button)")!;
  await userEvent.keyboard("{Shift}");
  for (const [button, next] of [
    [buttons[0]!, buttons[0]!],
    [buttons.at(-1)!, input],
  ] as const) {
    button.focus();
    const endAsk = askOnSheet("box");
    // Lets anything that was put off to the next turn run, so that a late move of the focus would
    // show.
    await new Promise((resolve) => setTimeout(resolve));
    expect(document.activeElement).toBe(next);
    endAsk();
  }
});

test("a key leads to the button of a message, and Escape from there to the drawing", async () => {
  host.insertAdjacentHTML("beforeend", '<div class="toast"><button>Undo</button></div>');
  // F6 goes to the drawing first, and Shift+F6 from there to the message's button.
  await userEvent.keyboard("{F6}{Shift>}{F6}{/Shift}");
  expect(focused()).toBe("Undo");
  await userEvent.keyboard("{Escape}");
  await vi.waitFor(() => expect(focused()).toBe("Sheet"));
});

test("what came of the points is told with what others see of it", async () => {
  // These rows are created at the present time, as a markup just drawn would be.
  const measured = (id: string, subject: string, display: string, noScale?: true) =>
    testRow(id, {
      ...{ subject, created: new Date().toISOString() },
      measurement: { kind: "length", value: 1, unit: "m", display, scale: "", noScale },
    });
  const fromFile = testRow("old", { subject: "Escape route" }); // it is read while somebody draws
  const input = host.querySelector<HTMLElement>("[tabindex='0']:not(button)")!;
  // Plays the engine's part: the next press on the drawing puts each list of markups into the
  // store, one right after the other.
  const draw = (...steps: ReturnType<typeof measured>[][]) =>
    input.addEventListener("pointerdown", () => steps.forEach((markups) => void appStore.set({ markups })), {
      once: true,
    });
  await userEvent.keyboard("{F6} ");
  await vi.waitFor(() => expect(spoken()).toMatch(/^Keyboard drawing on/));
  const length = measured("a", "Length", "0.03 m", true);
  const count = measured("b", "Count", "1");
  // The tool is still "length" from the setup, so the new length is told, not the count that came
  // with it or the row from the file.
  draw([fromFile, length, count]);
  await userEvent.keyboard(" ");
  await vi.waitFor(() => expect(spoken()).toBe("Length added: 0.03 m. No scale set."));
  appStore.set({ tool: "count" });
  // The new count "c" is there for a moment and then part of "b", which now stands at 2. What is
  // told is the joined total, not an added markup.
  draw([length, count, measured("c", "Count", "1")], [length, measured("b", "Count", "2")]); // alone, then joined
  await userEvent.keyboard(" ");
  await vi.waitFor(() => expect(spoken()).toContain("Count: 2."));
  expect(spoken()).not.toContain("added");
});

test("a Space that is typed before the field shows is text, not the start of drawing", async () => {
  appStore.set({ tool: "freeText" });
  await userEvent.keyboard("{F6}");
  // Keeps the keys typed from now on for the field that will match this selector.
  typeAhead(".late");
  // No such field exists yet. Both spaces have to arrive in it, and neither may begin drawing or
  // place a text.
  await userEvent.keyboard("Fire door ");
  const field = document.createElement("input");
  field.className = "late";
  host.append(field);
  await vi.waitFor(() => expect(field.value).toBe("Fire door "));
});

test("who holds Space and drags, as if to move the sheet, places nothing by it", async () => {
  const input = host.querySelector<HTMLElement>("[tabindex='0']:not(button)")!;
  const placed = vi.fn();
  // Events of the real mouse are trusted and those made by script are not, so this counts only the
  // presses that keyboard drawing sends.
  input.addEventListener("pointerdown", ({ isTrusted }) => isTrusted || placed());
  appStore.set({ tool: "count" });
  await userEvent.keyboard("{F6}");
  // In the first round Space begins keyboard drawing; in the second it is already on, and the same
  // key would place a point.
  for (const _ of "12") {
    await userEvent.keyboard("{ >}");
    expect(document.querySelector(".kbd-draw-cursor")).not.toBeNull();
    for (const _ of "123") {
      // A held key repeats, and none of the repeats may count as a new press.
      input.dispatchEvent(new KeyboardEvent("keydown", { key: " ", repeat: true, bubbles: true, cancelable: true }));
    }
    // The click comes while Space is down, so letting go of Space afterwards must not place
    // anything either.
    await userEvent.click(input);
    await userEvent.keyboard("{/ }");
  }
  expect(placed).not.toHaveBeenCalled();
  await userEvent.keyboard("{Escape}");
});

test("points are placed by keys", async () => {
  const input = host.querySelector<HTMLElement>("[tabindex='0']:not(button)")!;
  const places: number[] = [];
  // Two numbers for each point: places[0] and places[2] are where the points lie across, places[1]
  // is the pointer's id.
  input.addEventListener("pointerdown", ({ clientX, pointerId }) => places.push(clientX, pointerId));
  appStore.set({ tool: "calibrate", selection: ["lies under the cross"] });
  await userEvent.keyboard("{F6} ");
  // Beginning to draw clears the selection, so the keys act on the cross alone.
  expect(appStore.get().selection).toEqual([]);
  await vi.waitFor(() => expect(spoken()).toMatch(/^Keyboard drawing on/));
  await userEvent.keyboard(" {ArrowRight}{ArrowRight}{Shift>}{ArrowRight}{/Shift} ");
  // Two plain steps and one with Shift come to 21 pixels between the points.
  expect([places[2]! - places[0]!, places[1]]).toEqual([21, 41]);
  await vi.waitFor(() => expect(spoken()).toBe("Point placed."));
  const sheet = host.querySelector<HTMLElement>(".page")!;
  // The page shrinks to a strip at the top, which leaves the cross beside it. The count of four
  // numbers, two points, shows that no press was sent.
  sheet.style.height = "5%";
  await userEvent.keyboard(" ");
  await vi.waitFor(() => expect(spoken()).toMatch(/^Nothing placed/));
  expect(places).toHaveLength(4);
  sheet.style.height = "90%";

  // Looked up each time, since the cross comes and goes with drawing.
  const cross = () => document.querySelector<HTMLElement>(".kbd-draw-cursor");
  appStore.set({ tool: "count" });
  expect(cross()?.textContent).toContain("Space places it here");
  await vi.waitFor(() => expect(spoken()).toMatch(/^Count\. Arrow keys move the cross/));
  const field = document.createElement("input");
  host.querySelector(".stage")!.append(field);
  field.focus();
  // Leaving for a field only hides the cross, and coming back shows it again; Escape removes it.
  expect(cross()?.checkVisibility()).toBe(false);
  input.focus();
  expect(cross()?.checkVisibility()).toBe(true);
  await userEvent.keyboard("{Escape}");
  expect(cross()).toBeNull();
  appStore.set({ tool: "select" });
  await vi.waitFor(() => expect(spoken()).toMatch(/Select tool\.$/));

  field.focus();
  // In a field Space is typed as text, even when the field lies on the stage.
  await userEvent.keyboard(" ");
  expect([field.value, document.querySelector(".kbd-draw-cursor")]).toEqual([" ", null]);
});

test("the drawing and the page that come are spoken, and toasts, but for errors; pages have their number", async () => {
  appStore.set(({ doc }) => ({ doc: { ...doc, name: "roof.pdf" } }));
  // Two drawings with the same name and page count. "Opening" is said before each, so that the
  // second announcement can be told from the first.
  for (const bytes of [new Uint8Array(1), new Uint8Array(2)]) {
    showToast("Opening", "info");
    await vi.waitFor(() => expect(spoken()).toBe("Opening"));
    const drawing = makeDrawing({ name: "roof.pdf", bytes, pageIds: ["1", "2"] }); // the second is another of that name
    await inTurn(async (turn) => setFrontDrawing(drawing, turn));
    await vi.waitFor(() => expect(spoken()).toBe("roof.pdf, 2 pages"));
  }
  appStore.set({ page: 2 });
  await vi.waitFor(() => expect(spoken()).toBe("Page 2 of 2"));
  // A message with a button also tells the key that leads to it.
  showToast("Dropped.", "info", { label: "Keep it", run: () => {} });
  await vi.waitFor(() => expect(spoken()).toBe("Dropped. Keep it: Shift+F6."));
  showToast("Saved", "info");
  await vi.waitFor(() => expect(spoken()).toBe("Saved"));
  showToast("Saving failed", "error");
  // Time enough for the error to be spoken if it were going to be; the region still has the
  // message before it.
  await new Promise((resolve) => setTimeout(resolve, 60));
  expect(spoken()).toBe("Saved");
  // The element's data-page is 1 and counts from 0, so this is page 2.
  expect(host.querySelector(".page")!.ariaLabel).toBe("Page 2 of 2");
  expect(host.querySelector(".page")!.parentElement!.ariaLabel).toBe("roof.pdf");
  await inTurn(async (turn) => setFrontDrawing(null, turn));
});

test("arrow keys that move markups say so, and those that only scroll don't", async () => {
  const drawing = makeDrawing({ name: "roof.pdf", bytes: new Uint8Array(1), pageIds: ["1"] });
  await inTurn(async (turn) => setFrontDrawing(drawing, turn));
  await vi.waitFor(() => expect(spoken()).toMatch(/^roof.pdf/));
  appStore.set({ tool: "select", selection: ["a", "b"] });
  await userEvent.keyboard("{F6}{ArrowRight}");
  // Stands for the engine moving the markups: it notes a change in the drawing during a key press.
  // Without it an arrow key only scrolls.
  const move = () => noteChange(drawing);
  // Waits for the second arrow key; the first was pressed without any change to the drawing.
  window.addEventListener("keydown", move, { once: true });
  await vi.waitFor(() => expect(spoken()).not.toContain("moved"));
  await userEvent.keyboard("{ArrowRight}");
  await vi.waitFor(() => expect(spoken()).toBe("2 markups moved."));
  // Puts another text in the region, so that a repeated "2 markups moved." would be noticed below.
  showToast("Saved");
  await vi.waitFor(() => expect(spoken()).toBe("Saved"));
  window.addEventListener("keydown", move, { once: true });
  // The change is noted here as well, but the key repeats and no release follows, so nothing is
  // said yet.
  const held = new KeyboardEvent("keydown", { key: "ArrowRight", repeat: true, bubbles: true });
  document.activeElement!.dispatchEvent(held);
  await new Promise((resolve) => setTimeout(resolve, 60));
  expect(spoken(), "while the key is held").toBe("Saved");
  await inTurn(async (turn) => setFrontDrawing(null, turn));
});

test("results that come with their text are spoken, and errors over a dialog", async () => {
  const dialog = host.appendChild(document.createElement("dialog"));
  dialog.showModal();
  showToast("Saving failed", "error"); // its alert lies behind the dialog
  await vi.waitFor(() => expect(spoken()).toBe("Saving failed"));
  // The second text has aria-live off and is left out.
  dialog.innerHTML = "<div><p role='status'>2 failed</p><p role='status' aria-live='off'>Told by others</p></div>";
  await vi.waitFor(() => expect(spoken()).toBe("2 failed"));
  // Replaced after 20 ms, and the result that follows has to be what the region ends with.
  dialog.innerHTML = "<p role='status'>Searching...</p>";
  await new Promise((resolve) => setTimeout(resolve, 20));
  dialog.innerHTML = "<p role='status'>None</p>";
  await vi.waitFor(() => expect(spoken()).toBe("None"));
  // What changes once it is there is followed by screen readers themselves.
  const search = Object.assign(document.createElement("p"), { role: "status", textContent: "Searching..." });
  dialog.append(search);
  // Gives the element time to count as already there before its text changes.
  await new Promise((resolve) => setTimeout(resolve, 300));
  search.textContent = "No command matches.";
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(spoken()).not.toContain("No command");
  dialog.remove();

  // The place that speaks has to move first, and by then the next dialog is there.
  const [reading, next] = ["<p role='status'>Reading</p>", "Ready"].map((content) => {
    return Object.assign(host.appendChild(document.createElement("dialog")), { innerHTML: content });
  });
  reading!.showModal();
  await new Promise((resolve) => setTimeout(resolve, 500));
  reading!.remove();
  next!.showModal();
  // What belonged to the first dialog must not be spoken in the second, even though the region has
  // to move between them.
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(spoken()).not.toContain("Reading");
  next!.remove();
});

test("what is said of reading scanned pages", () => {
  type State = Parameters<typeof ocrAnnouncement>[0]["progress"][number]["state"];
  // Pages are numbered by their place in the list, from 1.
  const run = (running: boolean, ...states: State[]) => ({
    running,
    progress: states.map((state, index) => ({ page: index + 1, state })),
  });
  const idle = run(false);
  // Each call compares the state before with the one after. No change gives an empty text, a
  // cancelled page makes it "stopped" instead of "finished", and a failed one is counted apart:
  // one done and one failed is 1 of 2 read, 1 failed.
  expect([
    ocrAnnouncement(idle, run(true, "reading")),
    ocrAnnouncement(run(true, "reading", "waiting"), run(true, "done", "reading")),
    ocrAnnouncement(run(true, "reading"), run(true, "reading")),
    ocrAnnouncement(run(true, "reading"), run(false, "done")),
    ocrAnnouncement(run(true, "done", "reading", "waiting"), run(false, "done", "cancelled", "cancelled")),
    ocrAnnouncement(run(true, "done", "reading"), run(false, "done", "failed")),
    ocrAnnouncement(run(false, "done"), run(false, "done")),
  ]).toEqual([
    "OCR reading page 1",
    "OCR reading page 2, 1 of 2 pages read",
    "",
    "OCR finished: 1 of 1 page read",
    "OCR stopped: 1 of 3 pages read",
    "OCR finished: 1 of 2 pages read, 1 failed",
    "",
  ]);
});

test("a look at another window doesn't end what is typed in a field", () => {
  offs.push(keepFieldsWhileAway());
  const told: string[] = [];
  const field = host.appendChild(document.createElement("input"));
  // These listen on the way up from the field, so they hear nothing that is stopped at the window
  // beforehand.
  for (const type of ["focusin", "focusout"]) host.addEventListener(type, () => told.push(type));
  field.focus();
  // What a browser sends when the window loses and gets back the keys.
  field.dispatchEvent(new FocusEvent("focusout", { bubbles: true }));
  field.dispatchEvent(new FocusEvent("focusin", { bubbles: true }));
  expect(told).toEqual(["focusin"]);
  field.blur();
  expect(told).toEqual(["focusin", "focusout"]);

  field.focus();
  field.dispatchEvent(new FocusEvent("focusout", { bubbles: true }));
  const other = host.appendChild(document.createElement("button"));
  // Makes the button look active without the field losing the focus for real, which would send a
  // focusout of its own. The field is then told late that it was left, and that event passes only
  // because the field no longer counts as active.
  const active = vi.spyOn(document, "activeElement", "get").mockReturnValue(other);
  other.dispatchEvent(new FocusEvent("focusin", { bubbles: true }));
  active.mockRestore();
  // The focusout that was held back arrives before the button's focusin, so what was typed is
  // finished before the next control begins.
  expect(told.slice(2), "its place was taken meanwhile").toEqual(["focusin", "focusout", "focusin"]);
});
