import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { afterEach, expect, test } from "vitest";
import { dropFirstBytes, openAhead, openFirstBytes } from "./bytesAhead";
import { endFirstSheet, noteSheetPlace, replaceFirstSheet } from "./firstSheet";

const PLAN = testDrawing(["1 0 0 rg 10 10 50 50 re f"]);
const picture = () => document.querySelector("body > div[aria-hidden] canvas");

/** What the application leaves of the window. */
function showRoom(): HTMLElement {
  const room = document.createElement("div");
  room.style.cssText = "position:fixed;inset:50px 40px 30px 20px";
  document.body.append(room);
  return room;
}

function noteRoom(): DOMRect {
  const room = showRoom();
  const box = room.getBoundingClientRect();
  noteSheetPlace(box);
  room.remove();
  return box;
}

afterEach(() => {
  endFirstSheet();
  localStorage.clear();
});

test("no sheet is shown ahead where the window has another size than before", async () => {
  noteRoom();
  const [, ...rest] = localStorage.getItem("quorvel.sheetPlace")!.split(" ");
  localStorage.setItem("quorvel.sheetPlace", [innerWidth + 100, ...rest].join(" "));
  await openFirstBytes(PLAN, "plan.pdf");
  expect(picture()).toBeNull();
  openAhead(PLAN, "plan.pdf")?.drop();
});

test("the first sheet is shown where the application will show it, until that does", async () => {
  const room = noteRoom();
  await openFirstBytes(PLAN, "plan.pdf");
  const { left, top, width, height } = picture()!.getBoundingClientRect();
  expect([left > room.left, top > room.top, left + width < room.right, top + height < room.bottom]).not.toContain(
    false,
  );
  const ahead = openAhead(PLAN, "plan.pdf");
  expect((await ahead!.take()).backend.pageCount).toBe(1);
  expect(picture()).not.toBeNull();

  const place = localStorage.getItem("quorvel.sheetPlace");
  localStorage.clear();
  const window = showRoom();
  replaceFirstSheet(window);
  expect([picture(), localStorage.getItem("quorvel.sheetPlace")]).toEqual([null, place]);
  window.style.left = "300px"; // a panel was opened, and then another drawing
  replaceFirstSheet(window);
  expect(localStorage.getItem("quorvel.sheetPlace")).toBe(place);
  window.remove();
  ahead!.drop();
});

test("a first drawing that nobody opens leaves nothing behind, and none comes after the application", async () => {
  noteRoom();
  await openFirstBytes(PLAN, "plan.pdf");
  expect(picture()).not.toBeNull();
  dropFirstBytes();
  expect(picture()).toBeNull();
  await openFirstBytes(PLAN, "plan.pdf");
  expect(picture()).toBeNull();
});
