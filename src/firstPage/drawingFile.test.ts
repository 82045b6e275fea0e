import { createAnnotation } from "@quorvel/annotations/model/operations";
import { readPdfAnnotations } from "@quorvel/annotations/pdf/reading";
import { protectWithPasswords } from "@quorvel/pdf/security/password-protection";
import { plainFile, SITE_PLAN } from "@quorvel/pdf/security/testFiles";
import { expect, test, vi } from "vitest";
import { DrawingFile } from "./drawingFile";

test("an encrypted drawing keeps its markups through save after save", async () => {
  const drawing = {
    name: "plan.pdf",
    token: "1",
    bytes: protectWithPasswords(plainFile(SITE_PLAN), { openPassword: "a" }),
  };
  const save = async (_: string, bytes: Uint8Array) => {
    drawing.bytes = bytes;
    return { ok: true };
  };
  vi.stubGlobal("window", { quorvelDesktop: { save } });
  const file = await DrawingFile.open(drawing, async () => "a");
  const box = { x1: 1, y1: 1, x2: 9, y2: 9 };
  const markups = ["a", "b", "c"].map((id) => createAnnotation("square", { id, page: 0, box, rotation: 0 }));
  for (const count of [1, 2, 3]) await file.save(markups.slice(0, count), { fonts: null });
  const { plain } = await DrawingFile.open(drawing, async () => "a");
  expect((await readPdfAnnotations(plain)).xfdf?.match(/name="."/g)).toEqual(['name="a"', 'name="b"', 'name="c"']);
});

test("a drawing that can't be saved where it came from is saved elsewhere", async () => {
  const save = vi.fn(async (token: string) => ({ ok: token === "2", error: "The disk is full." }));
  const saveAs = vi.fn(async () => ({ name: "other.pdf", token: "2" }));
  vi.stubGlobal("window", { quorvelDesktop: { save, saveAs } });
  const ask = vi.fn(async (): Promise<string | null> => null);
  const file = await DrawingFile.open({ name: "plan.pdf", token: "1", bytes: plainFile(SITE_PLAN) }, ask);
  expect([await file.save([], { fonts: null }), saveAs.mock.calls.length]).toEqual([null, 0]);
  ask.mockResolvedValue("");
  expect(await file.save([], { fonts: null })).toBe("Saved as other.pdf.");
  expect(await file.save([], { fonts: null })).toBe("other.pdf is saved.");
});
