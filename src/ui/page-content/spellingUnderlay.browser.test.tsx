/*
 * Runs the spelling underlay in a real browser, since wrapping, scrolling and undo depend on it.
 * Each test gets a fresh host at a fixed place, and the small editor feeds its text to the hook
 * and shows the shadow and menu it returns. Marks are read from the page by class and polled,
 * because they may come after the text changes.
 */
import "@app/widgets/look";
import { setSpellLanguage } from "@app/spell/checker/checker";
import { useRef, useState } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { useSpellingUnderlay } from "./SpellingUnderlay";

let root: Root;
let host: HTMLElement;

beforeEach(async () => {
  await page.viewport(900, 700);
  setSpellLanguage("en-GB");
  host = document.createElement("div");
  host.style.cssText = "position: fixed; inset: 40px auto auto 40px";
  document.body.append(host);
  root = createRoot(host);
});
afterEach(() => {
  root.unmount();
  host.remove();
  localStorage.clear();
});

/**
 * Padding, font and size are set on the field itself, so the underlay has to match a field that
 * differs from the browser's defaults.
 */
function Editor({ first }: { readonly first: string }) {
  const field = useRef<HTMLTextAreaElement>(null);
  const [text, setText] = useState(first);
  const { shadow, menu } = useSpellingUnderlay(field, text);
  const style = { width: 200, height: 60, padding: "3px 9px", font: "20px serif", background: "none" };
  return (
    <>
      {shadow}
      <textarea
        ref={field}
        spellCheck={false}
        style={style}
        value={text}
        onChange={({ target }) => setText(target.value)}
      />
      {menu}
    </>
  );
}

const field = () => page.getByRole("textbox");
const marks = () => [...document.querySelectorAll<HTMLElement>(".spell-miss")];
/**
 * Marked words in document order, joined by commas; an empty text means that nothing is marked.
 */
const marked = () =>
  marks()
    .map(({ textContent }) => textContent)
    .join();

/** A right click on the field where the marked word lies under it. */
function pressWord(word: string) {
  const mark = marks().find(({ textContent }) => textContent === word)!;
  const [box, outer] = [mark.getBoundingClientRect(), field().element().getBoundingClientRect()];
  // The click position counts from the field's corner: a mark at 100, 40 wide, in a field at 40
  // gives x = 80.
  const position = { x: box.left + box.width / 2 - outer.left, y: box.top + box.height / 2 - outer.top };
  return userEvent.click(field(), { button: "right", position });
}

test("misspelt words are marked under the field, and are replaced where they stand", async () => {
  root.render(<Editor first={"Plasterbord to the wall, then a dor and a long text that scrolls to the lintle"} />);
  await expect.poll(marked).toBe("Plasterbord,dor,lintle");
  // Equal height and width mean that both wrap the text alike, so marks lie under their words.
  const [mirror, input] = [marks()[0]!.parentElement!, field().element() as HTMLTextAreaElement];
  expect([mirror.scrollHeight, mirror.clientWidth]).toEqual([input.scrollHeight, input.clientWidth]);
  // The browser cuts 1000 down to the furthest scroll, so the mirror is compared with the field's
  // own value.
  input.scrollTop = 1000;
  await expect.poll(() => mirror.scrollTop).toBe(input.scrollTop);

  await pressWord("lintle");
  await userEvent.click(page.getByRole("menuitem", { name: "lintel" }));
  expect(input.value.endsWith("the lintel")).toBe(true);
  // Undo must bring the old word back, so the replacement has to enter the field's own history.
  await userEvent.keyboard("{Control>}z{/Control}");
  expect(input.value.endsWith("the lintle")).toBe(true);

  await userEvent.clear(field());
  await userEvent.type(field(), "A wal");
  await expect.poll(marked).toBe("wal");
  await userEvent.type(field(), "l");
  await expect.poll(marked).toBe("");
});
