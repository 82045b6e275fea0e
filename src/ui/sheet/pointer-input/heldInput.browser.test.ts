/*
 * Checks in a real browser what becomes of keys and presses made while work has another drawing in
 * front, or while the next one is still coming. Each test opens one or two drawings, acts on the
 * window during `workOn` or after `activate`, and then compares markups, tool, focus or field
 * values. The drawing opened last is in front, so `plan` is mostly the one that the person sees.
 * What was held is done again asynchronously once the work ends, hence the many `soon` around the
 * expectations.
 */
import { getMarkupAdapter } from "@app/adapter/engine/makeAdapter";
import { chooseTool } from "@app/commands/tool-choice/chooseTool";
import { openBytes } from "@app/drawings/opening/openBytes";
import { isWriting } from "@app/drawings/opening/openInTurn";
import { activate } from "@app/drawings/tabs/drawingTabs";
import { workOn } from "@app/drawings/tabs/showing";
import { appStore } from "@app/state/app-store/appStore";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing, onFrontChange } from "@app/state/drawing/front";
import { endTextEdit } from "@app/state/textEditing";
import { pressAnew } from "@app/state/typeAhead";
import { showFrame, soon } from "@app/ui/shell/frame/testFrame";
import { wait } from "@quorvel/core/events/wait";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { beforeEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";

type Place = readonly [x: number, y: number];

const adapter = getMarkupAdapter();

beforeEach(showFrame);

/**
 * Returns once the drawing's own markups have been read, so that a test doesn't draw or compare
 * while they are still coming in.
 */
async function open(name: string): Promise<Drawing> {
  await openBytes(testDrawing([""], { width: 1000, height: 700 }), name);
  await soon(() => expect(frontDrawing()?.ownMarkups).toBe("read"));
  return frontDrawing()!;
}

/** Presses at the first place and lets go at the last, on whatever lies there. */
function drag(...places: readonly Place[]): void {
  // Places are on the first page and are turned into window pixels anew for each event. The
  // topmost element there gets it, which during work can be the cover over the sheet.
  const fire = (type: string, [x, y]: Place, buttons: number) => {
    const { x: clientX, y: clientY } = adapter.pdfToClient(0, x, y)!;
    const facts = { pointerId: 1, pointerType: "mouse", buttons, bubbles: true, cancelable: true, clientX, clientY };
    document.elementFromPoint(clientX, clientY)!.dispatchEvent(new PointerEvent(type, facts));
  };
  // A move with no button down comes first, as with a real mouse; from it the holder decides
  // whether what follows is to be held. With one place the loop below has nothing to do, and the
  // drag is a click.
  fire("pointermove", places[0]!, 0);
  fire("pointerdown", places[0]!, 1);
  for (const place of places.slice(1)) fire("pointermove", place, 1);
  fire("pointerup", places.at(-1)!, 0);
}

/**
 * Without contents the trim takes off the trailing space: "square", not "square ".
 */
const markupsOf = ({ store }: Drawing) => store.all().map(({ type, contents }) => `${type} ${contents}`.trim());

test("while work has another drawing in front, what a person does is for the one that they see", async () => {
  const other = await open("other.pdf");
  const plan = await open("plan.pdf");
  const { changes } = other;

  chooseTool("rectangle");
  // Order counts when these are given back: the drag must still meet the rectangle tool, and "l"
  // changes to the line after it. The other way round no square would come of it.
  await workOn(other, async () => {
    drag([100, 100], [200, 200]);
    await userEvent.keyboard("l");
  });
  await soon(() => expect([markupsOf(plan), appStore.get().tool]).toEqual([["square"], "line"]));

  chooseTool("polyline");
  // Two points are set before the work and the third during it. A single polyline at the end shows
  // that the one begun outlived the change of drawings.
  drag([300, 100]);
  drag([400, 100]);
  await workOn(other, async () => drag([400, 200]));
  await userEvent.keyboard("{Enter}");
  await soon(() => expect(markupsOf(plan)).toEqual(["square", "polyline"]));

  chooseTool("freeText");
  drag([300, 300]);
  await soon(() => expect(document.activeElement?.className).toBe("surface"));
  await userEvent.keyboard("Wall ");
  await workOn(other, async () => {
    await userEvent.keyboard("is ");
    await wait(50);
    await userEvent.keyboard("wett{Backspace}");
  });
  // The text editor is opened again after the work, and a key sent before it has the focus would
  // miss it.
  await soon(() => expect(document.activeElement?.className).toBe("surface"));
  await userEvent.keyboard("!");
  endTextEdit();
  // "Wall " came before the work, "is " and "wett" less one letter during it, and "!" after it.
  expect(markupsOf(plan)).toEqual(["square", "polyline", "freetext Wall is wet!"]);
  expect([markupsOf(other), other.changes]).toEqual([[], changes]);
});

test("a drawing that the person has left gets nothing more, however long work keeps it in front", async () => {
  const other = await open("other.pdf");
  const plan = await open("plan.pdf");
  chooseTool("rectangle");
  let coming: Promise<unknown> | null = null;
  await workOn(plan, async () => {
    // Not awaited here: the choice takes effect when the work is done, so the two would wait for
    // each other.
    coming = activate(other.id);
    await wait(50);
    await userEvent.keyboard("t");
    drag([300, 300]);
    await userEvent.keyboard("Wall is ");
    // Neither the key nor the press has reached the drawing that is left: its tool is still the
    // rectangle.
    expect([frontDrawing(), appStore.get().tool]).toEqual([plan, "rectangle"]);
  });
  await coming;
  await soon(() => expect(document.activeElement?.className).toBe("surface"));
  await userEvent.keyboard("wet");
  endTextEdit();
  expect([frontDrawing(), markupsOf(plan), markupsOf(other)]).toEqual([other, [], ["freetext Wall is wet"]]);
});

test("what follows the choice of another drawing at once is for that one", async () => {
  const other = await open("other.pdf");
  const plan = await open("plan.pdf");
  chooseTool("rectangle");
  drag([100, 100], [200, 200]);
  chooseTool("select");
  // At x 100 this meets the left edge of the square drawn from 100 to 200, and selects it.
  drag([100, 150]);
  await soon(() => expect(appStore.get().selection).toHaveLength(1));
  const coming = activate(other.id);
  await wait(0);
  expect(frontDrawing()).toBe(plan);
  // The square is still selected in the drawing in front, so a Delete that got through would
  // remove it.
  pressAnew([new KeyboardEvent("keydown", { key: "Delete", bubbles: true, cancelable: true })]);
  await coming;
  expect([frontDrawing(), markupsOf(plan)]).toEqual([other, ["square"]]);
});

test("a button that is off between two drawings is pressed for the next one, once", async () => {
  const other = await open("other.pdf");
  await open("plan.pdf");
  const pressedIn: unknown[] = [];
  const button = document.createElement("button");
  button.addEventListener("click", () => pressedIn.push(frontDrawing()));
  document.body.append(button);
  const unfollow = onFrontChange(({ drawing }) => {
    button.disabled = drawing === null;
    if (drawing) return;
    // Pressed while no drawing is in front and the button is disabled. The browser gives no click
    // then, so the holder adds one of its own on `pointerup`, and it arrives when the button is on
    // again.
    for (const type of ["pointerdown", "pointerup"])
      button.dispatchEvent(new PointerEvent(type, { bubbles: true, cancelable: true }));
  });
  await activate(other.id);
  await soon(() => expect(pressedIn).toEqual([other]));
  unfollow();
  button.remove();
});

test("whoever comes back to the drawing that work has in front can go on", async () => {
  const other = await open("other.pdf");
  const plan = await open("plan.pdf");
  chooseTool("select");
  await workOn(plan, async () => {
    void activate(other.id);
    await wait(50);
    await userEvent.keyboard("r");
    void activate(plan.id);
    await wait(50);
    // "r" was held for the other drawing. Coming back ends that hold without giving anything back,
    // so the key is dropped.
    expect(appStore.get().tool).toBe("select");
    await userEvent.keyboard("l");
    expect(appStore.get().tool).toBe("line");
  });
});

test("work saves files meanwhile, and fields get what the browser does with keys and presses", async () => {
  const other = await open("other.pdf");
  await open("plan.pdf");
  const fields = ["Width", "Height"].map((ariaLabel) => Object.assign(document.createElement("input"), { ariaLabel }));
  const link = document.createElement("a");
  const isFollowed = vi.fn();
  link.addEventListener("click", isFollowed);
  const button = Object.assign(document.createElement("button"), { textContent: "Apply" });
  const isStored = vi.fn();
  fields[1]!.addEventListener("change", isStored);
  const off = Object.assign(document.createElement("fieldset"), { disabled: true });
  off.innerHTML = "<label><input type='checkbox'><span>Pale</span></label>";
  document.body.append(...fields, link, button, off);
  fields[0]!.value = "old";
  fields[0]!.select();
  await userEvent.keyboard("{Control>}c{/Control}");
  await workOn(other, async () => {
    // A click made by script passes at once, even during work. The move after it is held, and is
    // skipped later because its link has gone by then.
    link.click();
    link.dispatchEvent(new PointerEvent("pointermove", { bubbles: true }));
    link.remove();
    // Traced: "15" replaces the selected "old", the point goes in before the 5, and Tab leads to
    // the second field, where "2" is followed by the "old" copied before.
    await userEvent.keyboard("{Control>}a{/Control}15{ArrowLeft}.{Tab}2{Control>}v{/Control}");
    await userEvent.click(off.querySelector("span")!, { force: true });
    await userEvent.click(button);
    // Enabled before the work ends, so that the press given back finds a checkbox that can change.
    off.disabled = false;
  });
  expect(isFollowed).toHaveBeenCalledOnce();
  await soon(() => expect(fields.map(({ value }) => value)).toEqual(["1.5", "2old"]));
  // Pressing the button must take the focus from the second field, which is what makes the browser
  // report its change.
  expect([isStored.mock.calls.length, document.activeElement]).toEqual([1, button]);
  // Also shows that the click came once: a second one would clear the box again.
  expect(off.querySelector("input")!.checked).toBe(true);
  for (const element of [...fields, button, off]) element.remove();
});

test("whoever opens a drawing by the command search has written nothing that keeps it behind", async () => {
  await open("plan.pdf");
  await userEvent.keyboard("{Control>}{Shift>}k{/Shift}{/Control}");
  await soon(() => expect(document.activeElement?.closest(".command-search")).not.toBeNull());
  await userEvent.keyboard("select");
  expect(isWriting()).toBe(true);
  // Enter in the command search counts as a command and not as text, which ends the writing that
  // the letters began.
  await userEvent.keyboard("{Enter}");
  expect(isWriting()).toBe(false);
});
