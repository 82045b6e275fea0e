import { deletePages } from "@app/commands/pages/pageOrder";
import { openForCommands } from "@app/commands/pages/testCommands";
import { testPage, testPdf, testStream } from "@quorvel/editing/pages/testPdfs";
import { createRoot } from "react-dom/client";
import { expect, test } from "vitest";
import { page } from "vitest/browser";
import { Paperclips } from "./Paperclips";

test("a pinned file goes along with its page", async () => {
  const file = "<< /Type /Filespec /F (notes.txt) /EF << /F 6 0 R >> >>";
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
  const pinned = page.getByLabelText("File on the page: notes.txt");
  const pagesWithPins = () =>
    pinned.elements().map((pin) => {
      const { x, y, width, height } = pin.getBoundingClientRect();
      return adapter.clientToPdf(x + width / 2, y + height / 2)?.page;
    });
  adapter.goTo(2);
  await expect.poll(pagesWithPins).toEqual([2]);
  await deletePages([1]);
  await expect.poll(pagesWithPins).toEqual([1]);
  root.unmount();
  room.remove();
  await end();
});
