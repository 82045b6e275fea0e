import { getMarkupAdapter } from "@app/adapter/engine/makeAdapter";
import { updateSelectedMarkups } from "@app/commands/markup-and-view/markups";
import { redoCommand, undoCommand } from "@app/commands/markup-and-view/undo";
import { chooseTool } from "@app/commands/tool-choice/chooseTool";
import { openBytes } from "@app/drawings/opening/openBytes";
import type { ToolKind } from "@app/model/tool-registry/toolRegistry";
import { appStore } from "@app/state/app-store/appStore";
import { frontDrawing } from "@app/state/drawing/front";
import { endTextEdit } from "@app/state/textEditing";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { focusDrawing } from "@app/widgets/view-aids/drawingPlace";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { readPdfAnnotations } from "@quorvel/annotations/pdf/reading/readPdfAnnotations";
import { readXfdf } from "@quorvel/annotations/xfdf/documents";
import type { TestFile } from "@quorvel/pdf/objects/testFiles";
import { protectWithPasswords } from "@quorvel/pdf/security/password-protection/protectWithPasswords";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { installKeyboardDrawing } from "../accessibility/keyboardDrawing";
import { installLiveRegion } from "../accessibility/liveRegion";
import { closeSaved, showFrame, soon } from "./testFrame";

const SIZE = { width: 1000, height: 700 };
/** A scale of 1:100 for the whole page. */
const SCALE = `/VP [<< /BBox [0 0 ${SIZE.width} ${SIZE.height}] /Measure << /Subtype /RL /R (1:100)
  /X [<< /U (m) /C 0.0352778 >>] /D [<< /U (m) /C 1 >>] /A [<< /U (sq m) /C 1 >>] >> >>]`;

type Place = readonly [x: number, y: number];
/** Points of a drag, of clicks one after the other, or of a run of clicks that Enter ends. */
type Gesture = readonly [tool: ToolKind, kind: "drag" | "clicks" | "run", ...places: readonly Place[]];

const CORNERS: readonly Place[] = [
  [10, 10],
  [80, 10],
  [80, 70],
  [10, 70],
];
const BOX = [CORNERS[0], CORNERS[2]];
const BOW: readonly Place[] = [
  [10, 10],
  [40, 40],
  [80, 10],
];

/** What is drawn in each square of 100 units, from the left and from the bottom. */
const SQUARES: readonly (readonly Gesture[])[] = [
  [["highlighter", "drag", [10, 40], [50, 42], [80, 40]]],
  [["ink", "drag", [10, 10], [30, 60], [50, 20], [80, 60]]],
  [["rectangle", "drag", ...BOX]],
  [["ellipse", "drag", ...BOX]],
  [["arc", "clicks", ...BOW]],
  [["polygon", "run", ...CORNERS]],
  [["cloud", "drag", ...BOX]],
  [["line", "drag", ...BOX]],
  [["polyline", "run", ...BOW]],
  [["arrow", "drag", ...BOX]],
  [["stamp", "drag", ...BOX]],
  [["length", "clicks", ...BOX]],
  [["polylength", "run", ...BOW]],
  [
    ["area", "run", ...CORNERS],
    ["cutout", "drag", [30, 30], [50, 50]],
  ],
  [["ellipseArea", "drag", ...BOX]],
  [["rectArea", "drag", ...BOX]],
  [["perimeter", "run", ...CORNERS]],
  [["count", "clicks", [40, 40]]],
  [["volume", "run", ...CORNERS]],
  [
    ["wallArea", "run", ...BOW],
    ["wallOpening", "drag", [20, 60], [40, 80]],
  ],
  [["arcLength", "clicks", ...BOW]],
  [["slope", "run", ...BOW]],
  [["angle", "clicks", ...BOW]],
  [["radius", "clicks", [45, 40], [70, 40]]],
  [["diameter", "clicks", [45, 40], [70, 40]]],
  [["note", "clicks", [30, 50]]],
];
/** What is written in as the text of the markup takes more room. */
const TEXTS: readonly (readonly [corner: Place, ...Gesture[]])[] = [
  [
    [300, 550],
    ["callout", "clicks", [10, 10], [30, 30], [50, 60]],
  ],
  [
    [650, 400],
    ["cloudPlus", "drag", [10, 10], [40, 40]],
    ["cloudPlus", "clicks", [60, 80]],
  ],
  [
    [650, 550],
    ["freeText", "clicks", [10, 50]],
  ],
];
/** Dragged over text. */
const TEXT_TOOLS: readonly ToolKind[] = [
  "highlight",
  "underline",
  "strikeout",
  "squiggly",
  "insertText",
  "replaceText",
];

const adapter = getMarkupAdapter();

beforeEach(showFrame);

async function open(bytes: Uint8Array, name = "plan.pdf"): Promise<void> {
  await openBytes(bytes, name);
  await soon(() => expect(frontDrawing()?.ownMarkups).toBe("read"));
}

function press(key: string): void {
  const target = document.activeElement ?? window;
  for (const type of ["keydown", "keyup"]) {
    target.dispatchEvent(new KeyboardEvent(type, { key, code: key, bubbles: true, cancelable: true }));
  }
}

/** Presses at the first place, moves over the others and lets go at the last. */
function drag(places: readonly Place[]): void {
  const { element } = adapter.engineHandles()!.viewer;
  const fire = (type: string, [x, y]: Place, buttons: number) => {
    const client = adapter.pdfToClient(0, x, y);
    if (!client) throw new Error("nothing is shown");
    const facts = { pointerId: 1, pointerType: "mouse", button: 0, buttons, bubbles: true, cancelable: true };
    element.dispatchEvent(new PointerEvent(type, { ...facts, clientX: client.x, clientY: client.y }));
  };
  fire("pointermove", places[0], 0);
  fire("pointerdown", places[0], 1);
  for (const place of places.slice(1)) fire("pointermove", place, 1);
  fire("pointerup", places[places.length - 1], 0);
}

async function draw([tool, kind, ...places]: Gesture, [left, bottom]: Place): Promise<void> {
  if (tool === "stamp") appStore.set({ subject: "Approved" }); // none is placed before one was picked
  chooseTool(tool);
  // Panels that a tool or a comment opens take a part of the sheet off the screen.
  appStore.set({ panels: { ...appStore.get().panels, left: null, right: null } });
  await soon(() => expect(document.querySelector(".beside")).toBeNull());
  const points = places.map(([x, y]): Place => [left + x, bottom + y]);
  if (kind === "drag") drag(points);
  else for (const point of points) drag([point]);
  if (kind === "run") press("Enter");
}

async function saved(): Promise<Uint8Array> {
  return (await adapter.savePdfReport()).bytes;
}

async function markupsIn(bytes: Uint8Array): Promise<readonly Annotation[]> {
  const { xfdf } = await readPdfAnnotations(bytes);
  return xfdf ? readXfdf(xfdf).annotations : [];
}

/** Without the texts that reading notes for writing them back alike, and whatever order they are stacked in. */
function comparable(markups: readonly Annotation[]): object {
  return Object.fromEntries(markups.map((markup) => [markup.id, { ...markup, extras: null }]));
}

test("a markup of every kind is drawn, undone, done again, saved and opened", { timeout: 90_000 }, async () => {
  const lineOf = (index: number) => 400 + 40 * index;
  const lines = TEXT_TOOLS.map((tool, index) => `BT /F1 20 Tf 40 ${lineOf(index)} Td (${tool} here) Tj ET`);
  await open(testDrawing([lines.join("\n")], { ...SIZE, pageEntries: SCALE }));
  const { store } = frontDrawing()!;
  await adapter.engineHandles()!.text!.get(0);

  for (const [index, tool] of TEXT_TOOLS.entries()) {
    const y = lineOf(index) + 5;
    const before = store.size;
    await draw([tool, "drag", [42, y], [120, y]], [0, 0]);
    await soon(() => expect(store.size, tool).toBeGreaterThan(before));
  }
  for (const [index, gestures] of SQUARES.entries()) {
    const corner: Place = [100 * (index % 10), 100 * Math.floor(index / 10)];
    for (const gesture of gestures) {
      const before = store.all();
      await draw(gesture, corner);
      await soon(() => expect(store.all(), gesture[0]).not.toBe(before));
    }
  }
  for (const [corner, ...gestures] of TEXTS) {
    for (const gesture of gestures) await draw(gesture, corner);
    await soon(() => expect(document.activeElement?.className).toBe("surface"));
    await userEvent.keyboard(`About ${corner}`);
    endTextEdit();
  }

  const drawn = await saved();
  const markups = await markupsIn(drawn);
  expect(markups.map(({ type, toolName, contents }) => [type, toolName, contents].join(" "))).toMatchInlineSnapshot(`
    [
      "highlight highlight ",
      "underline underline ",
      "strikeout strikeout ",
      "squiggly squiggly ",
      "caret insertText ",
      "caret replaceText ",
      "strikeout replaceText ",
      "ink highlighter ",
      "ink ink ",
      "square rectangle ",
      "circle ellipse ",
      "arc arc ",
      "polygon polygon ",
      "polygon cloud ",
      "line line ",
      "polyline polyline ",
      "line arrow ",
      "stamp stamp ",
      "line length 3.25 m",
      "polyline polylength 3.26 m",
      "polygon area 4.73 sq m",
      "circle ellipseArea 4.11 sq m",
      "polygon rectArea 5.23 sq m",
      "polygon perimeter 9.17 m",
      "text count ",
      "polygon volume 5.23 cu m",
      "polyline wallArea 2.76 sq m net, 3.26 sq m gross",
      "arc arcLength 3.56 m",
      "polyline slope 30.67%",
      "polyline angle 98.1°",
      "circle radius R 0.88 m",
      "circle diameter Ø 1.76 m",
      "text note ",
      "freetext callout About 300,550",
      "freetext cloudPlus About 650,400",
      "square cloudPlus ",
      "freetext freeText About 650,550",
    ]
  `);

  while (appStore.get().history.canUndo) await undoCommand();
  expect(await markupsIn(await saved())).toEqual([]);
  while (appStore.get().history.canRedo) await redoCommand();
  expect(comparable(await markupsIn(await saved()))).toEqual(comparable(markups));

  await closeSaved(viewerStore.get().tabs.active!);
  await open(drawn);
  expect(comparable(await markupsIn(await saved()))).toEqual(comparable(markups));
});

test("quick fingers write where they mean to, before it has opened", async () => {
  await open(testDrawing([""], { ...SIZE, pageEntries: SCALE }));
  const drawCloud = async (corner: Place) => {
    const count = appStore.get().markups.length;
    await draw(["cloud", "drag", ...BOX], corner);
    await soon(() => expect([appStore.get().markups.length, appStore.get().selection.length]).toEqual([count + 1, 1]));
  };
  await drawCloud([300, 300]);
  await userEvent.keyboard("lr"); // letters are tools, also right after drawing
  expect(appStore.get().tool).toBe("rectangle");

  await drawCloud([500, 300]);
  await userEvent.keyboard("v");
  await userEvent.click(page.getByRole("button", { name: "Comment", exact: true }));
  await userEvent.keyboard("kerb is missing");
  await soon(() => expect(document.activeElement?.textContent).toBe("kerb is missing"));
  await userEvent.keyboard("{Control>}{Enter}{/Control}");
  await soon(() =>
    expect(
      appStore
        .get()
        .markups.map(({ contents }) => contents)
        .sort(),
    ).toEqual(["", "kerb is missing"]),
  );

  await userEvent.keyboard("{Control>}f{/Control}door");
  await soon(() => expect(document.activeElement).toHaveProperty("value", "door"));
});

test("whoever is writing on the sheet can zoom with the buttons and write on", async () => {
  await open(testDrawing([""], SIZE));
  await draw(["freeText", "clicks", [0, 0]], [300, 500]);
  await soon(() => expect(document.activeElement?.ariaLabel).toBe("Text box text"));
  await userEvent.keyboard("Door");
  await userEvent.click(page.getByRole("button", { name: "Zoom in" }));
  await userEvent.keyboard(" 10");
  endTextEdit();
  expect(frontDrawing()!.store.all()).toMatchObject([{ contents: "Door 10" }]);
});

test("a double click on a note, or Enter, opens it for typing", async () => {
  await open(testDrawing([""], SIZE));
  await draw(["note", "clicks", [0, 0]], [300, 500]);
  await soon(() => expect(document.activeElement?.ariaLabel).toBe("Comment"));
  const { element } = adapter.engineHandles()!.viewer;
  const { left, top } = element.getBoundingClientRect();
  const at = (x: number, y: number) => {
    const client = adapter.pdfToClient(0, x, y)!;
    return { position: { x: client.x - left, y: client.y - top } };
  };
  await userEvent.click(element, at(50, 50));
  await soon(() => expect(appStore.get().selection).toEqual([]));
  await draw(["rectangle", "drag", [-60, -60], [60, 60]], [300, 500]);
  chooseTool("select");
  await userEvent.click(element, at(240, 460));
  await soon(() => expect(appStore.get().selection).toEqual([appStore.get().markups[1]?.id])); // all round the note
  await userEvent.dblClick(element, at(308, 492));
  await userEvent.keyboard("rest");
  await soon(() => expect(document.activeElement?.textContent).toBe("rest"));
  await userEvent.click(element, at(50, 50));
  await userEvent.click(element, at(308, 492));
  await userEvent.keyboard("{Enter} of it");
  await soon(() => expect(document.activeElement?.textContent).toBe("rest of it"));
  await userEvent.click(element, at(50, 50));
  await soon(() => expect(appStore.get().markups).toMatchObject([{ contents: "rest of it" }, { contents: "" }]));
  expect(appStore.get().tool).toBe("select");
});

test("a link is made by keyboard alone, and found again", async () => {
  await open(testDrawing([""], { ...SIZE, pageEntries: SCALE }));
  await draw(["cloud", "drag", ...BOX], [300, 300]);
  await soon(() => expect(appStore.get().selection).toHaveLength(1));
  const find = async (words: string, label: string) => {
    await userEvent.keyboard(`{Control>}{Shift>}K{/Shift}{/Control}${words}`);
    const option = () => document.querySelector(".command-search [aria-selected=true] span");
    await soon(() => expect(option()?.textContent).toBe(label));
  };
  await find("add link", "Add link");
  await userEvent.keyboard("{Enter}");
  await soon(() => expect(document.activeElement?.closest("dialog")?.textContent).toContain("Web address"));
  await userEvent.keyboard("example.com{Enter}");
  await soon(() => expect(document.querySelector("dialog")).toBeNull());
  await find("remove link", "Remove link: https://example.com/");
  await userEvent.keyboard("{Enter}");
  await soon(() => expect(document.querySelector(".link-area")).toBeNull());
});

test("the next keys go to what was chosen in the command search", async () => {
  installKeyboardDrawing();
  await open(testDrawing([""], SIZE));
  document.querySelector<HTMLElement>('.page-nav [aria-label="Page"]')!.focus();
  const find = "{Control>}{Shift>}K{/Shift}{/Control}";
  await userEvent.keyboard(`${find}rectangle{Enter}  {ArrowLeft}{ArrowLeft}{ArrowLeft}{ArrowUp}{ArrowUp}{ArrowUp} `);
  await soon(() => expect(frontDrawing()!.store.size).toBe(1));
  await userEvent.keyboard(`{Escape}${find}comments panel{Enter}`);
  await soon(() => expect(document.activeElement?.className).toBe("comment-main"));
});

test("drawing by keyboard tells what came of a stroke", async () => {
  installKeyboardDrawing();
  onTestFinished(installLiveRegion());
  // The words stand in the middle, where the cross is at first.
  await open(testDrawing(["BT /F1 40 Tf 400 335 Td (Fire door) Tj ET"], SIZE));
  const expectSaid = async (keys: string, text: string) => {
    await userEvent.keyboard(keys);
    await soon(() => expect(document.querySelector('[data-testid="live-region"]')?.textContent).toContain(text));
  };
  const stroke = " {Control>}{ArrowRight}{/Control} ";
  const away = "{Control>}{ArrowDown}{ArrowDown}{/Control}";
  chooseTool("underline");
  focusDrawing();
  await expectSaid(` ${stroke}`, "Underline added.");
  await expectSaid(away + stroke, "No text there.");
  expect(frontDrawing()!.store.size).toBe(1);
  chooseTool("eraser");
  await expectSaid(stroke, "Nothing to erase there.");
  await expectSaid(
    `{Control>}${"{ArrowUp}".repeat(2)}${"{ArrowLeft}".repeat(3)}{/Control}${stroke}`,
    "Stroke finished.",
  );
  expect(frontDrawing()!.store.size).toBe(0);
});

test("the Delete key says why a markup stays, and deletes it else", async () => {
  await open(testDrawing([""], SIZE));
  await draw(["cloud", "drag", ...BOX], [300, 300]);
  await soon(() => expect(appStore.get().selection).toHaveLength(1));
  updateSelectedMarkups({ locked: true });
  await userEvent.keyboard("{Delete}");
  expect(appStore.get().toast?.text).toBe("Not deleted: it is locked.");
  updateSelectedMarkups({ locked: false });
  await userEvent.keyboard("{Delete}");
  expect(frontDrawing()!.store.size).toBe(0);
});

test("the menu key opens the menu of the selected markups, else that of the sheet", async () => {
  await open(testDrawing([""], SIZE));
  const openByKey = async (keys: string) => {
    await userEvent.keyboard(keys);
    const rows = await vi.waitUntil(() => document.querySelector(".sheet-menu")?.querySelectorAll("[role=menuitem]"));
    const first = rows[0]!.getAttribute("aria-label") ?? rows[0]!.textContent;
    await userEvent.keyboard("{Escape}");
    expect(document.querySelector(".sheet-menu")).toBeNull();
    return first;
  };
  expect(await openByKey("{Shift>}{F10}{/Shift}")).toBe("Pan");
  await draw(["cloud", "drag", ...BOX], [300, 300]);
  await soon(() => expect(appStore.get().selection).toHaveLength(1));
  expect(await openByKey("{ContextMenu}")).toBe("Comment");
  const { tool } = appStore.get();
  await userEvent.keyboard("{ContextMenu}");
  await vi.waitUntil(() => document.activeElement?.closest(".sheet-menu"));
  await userEvent.keyboard("re"); // and no rectangle
  expect([document.activeElement?.textContent, appStore.get().tool]).toEqual(["Rename", tool]);
  await userEvent.keyboard("{Escape}");
});

test("fields of a form show what they hold, also on a turned page", async () => {
  const pageEntries = "/Rotate 90 /Annots [100 0 R]";
  const field = "/Subtype /Widget /FT /Tx /T (Sheet) /V (A-101) /Rect [100 200 300 260] /F 4 /AP << /N 101 0 R >>";
  const more = (file: TestFile) => {
    file.object(100, `<< /Type /Annot ${field} >>`);
    file.stream(101, "/Type /XObject /Subtype /Form /BBox [0 0 200 60]", "1 0 0 rg 0 0 200 60 re f");
  };
  await open(testDrawing([""], { ...SIZE, pageEntries, more }));
  const picture = await vi.waitUntil(() => document.querySelector(".page div canvas"));
  const sheet = picture.closest(".page")!.getBoundingClientRect();
  const { left, top, right, bottom } = picture.getBoundingClientRect();
  const unit = sheet.width / SIZE.height;
  const edges = [left - sheet.left, top - sheet.top, right - sheet.left, bottom - sheet.top];
  expect(edges.map((edge) => Math.round(edge / unit))).toEqual([200, 100, 260, 300]);
});

test("a protected drawing asks for its password until it fits", async () => {
  const locked = protectWithPasswords(testDrawing([""], SIZE), { openPassword: "secret" });
  const opening = openBytes(locked, "locked.pdf");
  const field = () => document.querySelector<HTMLInputElement>("dialog input[type=password]");
  await soon(() => expect(document.activeElement).toBe(field() ?? "no field"));
  await userEvent.keyboard("guess{Enter}");
  await soon(() => expect(document.querySelector("dialog")?.textContent).toContain("Wrong password. Try again."));
  await soon(() => expect(document.activeElement).toBe(field()));
  await userEvent.keyboard("secret{Enter}");
  expect((await opening)?.lock).not.toBeNull();
  expect([frontDrawing()?.name, field()]).toEqual(["locked.pdf", null]);
});

test("a file that doesn't open leaves the drawing with the names of its sheets", async () => {
  const labels = "/PageLabels << /Nums [0 << /P (A-101) >>] >>";
  const more = (file: TestFile) => file.object(1, `<< /Type /Catalog /Pages 2 0 R ${labels} >>`);
  await openBytes(testDrawing([""], { ...SIZE, more }), "plan.pdf");
  const names = () => appStore.get().doc.pages.map(({ label }) => label);
  await soon(() => expect(names()).toEqual(["A-101"]));
  const opening = openBytes(protectWithPasswords(testDrawing([""]), { openPassword: "secret" }), "locked.pdf");
  await expect.element(page.getByRole("dialog", { name: "Password" })).toBeVisible();
  await soon(() => expect(frontDrawing()).toBeNull()); // it makes room for a file that takes long
  await userEvent.keyboard("{Escape}");
  expect(await opening).toBeNull();
  expect(names()).toEqual(["A-101"]);
});
