/*
 * Checks drawn and uploaded signatures and the fill tools in a real browser, since they need
 * canvas, pointer drags and image decoding. The upload tests build a JPEG and hand it to
 * `uploadedPicture`. The other two go through the shared `fillStore`: one opens the dialog by a
 * request there, the other follows a tool from being armed to being put away.
 */
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import type { EngineHandles } from "@app/state/engine-access/operations/engine";
import { askOnSheet, sheetAsk } from "@app/state/sheetAsk";
import { base64ToBytes, joinBytes } from "@quorvel/core/bytes";
import { IDENTITY_MATRIX } from "@quorvel/core/geometry/matrix";
import { uprightWay } from "@quorvel/core/pictures/jpegOrientation";
import { createRoot } from "react-dom/client";
import { expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { uploadedPicture } from "../picture-signatures/drawnSignatures";
import { fillStore } from "./fillStore";
import { askForSignature, chooseFillMark } from "./fillTools";
import { SignatureDialog } from "./SignatureDialog";

/** What a camera writes that was held upright, but stores its pictures lying. */
const HELD_UPRIGHT = Uint8Array.of(
  ...[0xff, 0xe1, 0, 34, 0x45, 0x78, 0x69, 0x66, 0, 0, 0x4d, 0x4d, 0, 42, 0, 0, 0, 8],
  ...[0, 1, 0x01, 0x12, 0, 3, 0, 0, 0, 1, 0, 6, 0, 0, 0, 0, 0, 0],
);

async function photo(): Promise<Uint8Array> {
  const canvas = new OffscreenCanvas(60, 40);
  canvas.getContext("2d")!.fillRect(0, 0, 60, 40);
  const bytes = new Uint8Array(await (await canvas.convertToBlob({ type: "image/jpeg" })).arrayBuffer());
  // The orientation segment goes right behind the two bytes that start a JPEG, ahead of all the
  // rest.
  return joinBytes([bytes.subarray(0, 2), HELD_UPRIGHT, bytes.subarray(2)]);
}

test("a photo of a signature gets into the file upright, whatever its name says it is", async () => {
  const bytes = await photo();
  const file = new File([bytes as Uint8Array<ArrayBuffer>], "signature.png", { type: "image/png" });
  const picture = await uploadedPicture(file);
  // Width and height have changed places: 60 by 40 as stored, 40 by 60 once upright.
  expect(picture).toMatchObject({ mimeType: "image/jpeg", pixelWidth: 40, pixelHeight: 60 });
  // The turn must be in the pixels themselves, with none left for a reader to apply.
  expect(uprightWay(base64ToBytes(picture.dataBase64))).toBe(IDENTITY_MATRIX);
});

test("a file that breaks off is no signature", async () => {
  // 90 bytes hold the 2 of the start, the 36 of the orientation segment and 52 more, so the
  // beginning is intact and only the rest is lacking.
  const bytes = (await photo()).subarray(0, 90);
  const file = new File([bytes as Uint8Array<ArrayBuffer>], "signature.jpg");
  await expect(uploadedPicture(file)).rejects.toThrow("That file is not a picture we can read.");
});

test("a press on the tab that is open already leaves the drawn signature", async () => {
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  root.render(<SignatureDialog />);
  // With the purpose "save", `createFromDialog` arms no tool and signs no field, so no viewer is
  // needed here.
  askForSignature({ role: "signature", purpose: "save" });
  const pad = page.getByRole("img", { name: "Signature: write here" });
  await userEvent.dragAndDrop(pad, pad, { sourcePosition: { x: 20, y: 20 }, targetPosition: { x: 200, y: 90 } });
  await page.getByRole("tab", { name: "Draw" }).click();
  await page.getByRole("button", { name: "Save", exact: true }).click();
  expect(fillStore.get().dialog).toBeNull();
  root.unmount();
});

test("a check mark in hand is put away for whoever asks for a box on the sheet", () => {
  // Arming a tool asks nothing of the viewer but `addLayer`, which must return the function that
  // removes the layer.
  const handles = { viewer: { addLayer: () => () => {} } } as unknown as EngineHandles;
  setCurrentAdapter(fakeAdapter({ engineHandles: () => handles }));
  chooseFillMark("check");
  expect([fillStore.get().tool?.kind, sheetAsk.get().wanted]).toEqual(["mark", "place"]);
  // The new request notifies `disarm`, which also ends the mark's own "place" request; that must
  // not take "box" away.
  const endAsk = askOnSheet("box");
  expect([fillStore.get().tool, sheetAsk.get().wanted]).toEqual([null, "box"]);
  endAsk();
  expect(sheetAsk.get().wanted).toBeNull();
});
