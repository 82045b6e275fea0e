/*
 * Runs the pins of attached files in a real browser, on small PDFs that are put together as text
 * and opened through the command helper. Both tests mount the pins in a room of their own, change
 * the document through the adapter, a command or the mouse, and poll until the change shows. Each
 * one takes down its root, its room and the opened drawing at the end, in that order.
 */
import { deletePages } from "@app/commands/pages/pageOrder";
import { openForCommands } from "@app/commands/pages/testCommands";
import { testPage, testPdf, testStream } from "@quorvel/editing/pages/testPdfs";
import { createRoot } from "react-dom/client";
import { expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { Paperclips } from "./Paperclips";

const file = "<< /Type /Filespec /F (notes.txt) /EF << /F 6 0 R >> >>";
const pinned = page.getByLabelText("File on the page: notes.txt");

test("a pinned file goes along with its page", async () => {
  const bytes = testPdf({
    3: testPage(),
    4: testPage("/Annots [5 0 R]"),
    5: `<< /Type /Annot /Subtype /FileAttachment /Rect [9 9 29 29] /FS ${file} >>`,
    6: testStream("text"),
    7: testPage(),
  });
  const { adapter, end } = await openForCommands(bytes);
  const room = document.createElement("div");
  document.body.append(room);
  const root = createRoot(room);
  root.render(<Paperclips />);
  // Asks the adapter which page lies under the middle of each pin, so the answer comes from where
  // the pin is drawn and not from the data behind it.
  const pagesWithPins = () =>
    pinned.elements().map((pin) => {
      const { x, y, width, height } = pin.getBoundingClientRect();
      return adapter.clientToPdf(x + width / 2, y + height / 2)?.page;
    });
  adapter.goTo(2);
  await expect.poll(pagesWithPins).toEqual([2]);
  // A page ahead of the pin's goes, so its own number falls from 2 to 1.
  await deletePages([1]);
  await expect.poll(pagesWithPins).toEqual([1]);
  root.unmount();
  room.remove();
  await end();
});

test("a pin that is moved on a sheet seen from afar keeps its size", async () => {
  const bytes = testPdf({
    3: testPage("/Annots [5 0 R]", "0 0 2000 2000"),
    5: `<< /Type /Annot /Subtype /FileAttachment /Rect [900 900 920 920] /FS ${file} >>`,
    6: testStream("text"),
  });
  const { adapter, host, end } = await openForCommands(bytes);
  const room = document.createElement("div");
  document.body.append(room);
  const root = createRoot(room);
  root.render(<Paperclips />);
  adapter.setZoom(0.2);
  await expect.element(pinned).toBeVisible();
  // Reads the annotation back through the engine, so the test sees what the move has stored and
  // not what the screen shows.
  const readRect = async () =>
    (await (await adapter.engineHandles()?.backend.readPage(0))?.getAnnotations({ intent: "display" }))?.[0]?.rect;
  await userEvent.dragAndDrop(pinned, host, { targetPosition: { x: 300, y: 300 } });
  // The move is stored some time after the drop; to compare sizes earlier would only measure the
  // old rectangle.
  await expect.poll(readRect).not.toEqual([900, 900, 920, 920]);
  const [x1, y1, x2, y2] = (await readRect())!;
  expect([x2 - x1, y2 - y1]).toEqual([expect.closeTo(20), expect.closeTo(20)]);
  root.unmount();
  room.remove();
  await end();
});
