/*
 * Mounts the whole first page in a browser and checks what it shows for a file that is big, fails
 * midway or is cut short. `show` leaves its root in a shared variable, which the hook after each
 * test unmounts, so a test should call it once. Opening runs asynchronously, so the tests wait for
 * `aria-busy` to turn false or for a message to appear.
 */
import { createAnnotation } from "@quorvel/annotations/model/operations";
import { pdfWithMarkups } from "@quorvel/annotations/pdf/writing";
import { type BlobLike, countingSource } from "@quorvel/pdf/files/byteRangeSources";
import { indexOf } from "@quorvel/pdf/objects/syntax";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, expect, test, vi } from "vitest";
import { FirstPage } from "./FirstPage";

let root: Root;
afterEach(() => {
  root.unmount();
  document.getElementById("root")?.remove();
});

/**
 * The bytes are empty, so the content has to come through `file`, whose `slice` the tests can
 * count or make fail.
 */
function show(file: BlobLike): void {
  const host = document.createElement("div");
  host.id = "root";
  document.body.append(host);
  root = createRoot(host);
  root.render(<FirstPage drawing={Promise.resolve({ token: "", name: "plan.pdf", bytes: new Uint8Array(), file })} />);
}

/** 150 MB: pages that lie far apart, with a markup on the first and on the last, and then blank lines. */
async function bigDrawing(): Promise<Blob> {
  // Sixty pages with some 200,000 characters of PDF comment each come to about 12 MB.
  const pages = testDrawing(Array.from({ length: 60 }, () => `0 0 50 50 re f ${"%".repeat(200_000)}`));
  const box = { x1: 60, y1: 60, x2: 90, y2: 90 };
  const markups = [0, 59].map((page) => createAnnotation("square", { page, box, rotation: 0 }));
  const bytes = (await pdfWithMarkups(pages, markups, { fonts: null })) as Uint8Array<ArrayBuffer>;
  const blankLines = new Uint8Array(1 << 20).fill(10);
  // The same 1 MiB array of newlines goes in 138 times, so the script holds it just once. A PDF is
  // read from its end, where the pointer to the cross-reference data stands, so the last 40 bytes
  // are repeated after the padding.
  return new Blob([bytes, ...Array<BlobPart>(138).fill(blankLines), bytes.subarray(-40)]);
}

test("a big drawing stands, with its markups, after a small part of it was read", async () => {
  const counting = countingSource(await bigDrawing());
  show(counting.src);
  await vi.waitUntil(() => document.querySelector("main")?.ariaBusy === "false", 20_000);
  expect(document.body.textContent).toContain("1 / 60");
  expect(document.querySelector(".message")).toBeNull();
  expect(counting.read).toBeLessThan(2_000_000);
});

test("a drawing that is taken away while it opens is told of", async () => {
  const whole = await bigDrawing();
  let reads = 0;
  const slice = (start: number, end: number) => {
    // Three reads succeed and the fourth fails, so the file vanishes after opening has begun.
    reads++;
    if (reads < 4) return whole.slice(start, end);
    return { size: end - start, arrayBuffer: () => Promise.reject(new Error("gone")) };
  };
  show({ size: whole.size, slice });
  const message = await vi.waitUntil(() => document.querySelector(".message"), 20_000);
  expect(message.textContent).toContain("plan.pdf can't be read any more.");
});

test("a drawing that breaks off shows the pages that it still has, and says so", async () => {
  const whole = testDrawing(["", "", "", "%".repeat(500)]) as Uint8Array<ArrayBuffer>;
  show(new Blob([whole.subarray(0, indexOf(whole, "10 0 obj") - 9)]));
  await vi.waitUntil(() => document.querySelector("main")?.ariaBusy === "false", 20_000);
  expect(document.body.textContent).toContain("1 / 3");
  expect(document.querySelector(".message")?.textContent).toContain("The end of plan.pdf is missing");
});
