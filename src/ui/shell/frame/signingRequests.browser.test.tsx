/*
 * Checks in a browser how a drawing goes out for signing and what happens when the signed copy
 * comes back. The setup plays a session server inside the page, mounts the window, opens a small
 * PDF form and unfolds the request form. The first three tests send a request with askBob, let
 * bobSigns sign it over the same server, and wait for the toast that tells the outcome; they
 * differ in the state of the drawing in between. The last one sends many requests at once.
 */
import { setSessionServer } from "@app/collab/hubSettings";
import { liveStore } from "@app/collab/session/client/liveStore";
import { requestWatch } from "@app/collab/signing-requests/client/requestWatch";
import { signLink } from "@app/collab/signing-requests/client/signerLink";
import { emptySigner, requestForm } from "@app/collab/signing-requests/panel/requestForm";
import { playInPage } from "@app/collab/test-server/playInPage";
import { TestSessionServer } from "@app/collab/test-server/TestSessionServer";
import { openBytes } from "@app/drawings/opening/openBytes";
import { appStore } from "@app/state/app-store/appStore";
import { isUnsaved } from "@app/state/drawing/changes";
import { frontDrawing } from "@app/state/drawing/front";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { showRightPanel } from "@app/state/sidePanels";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { BLACK } from "@quorvel/core/geometry/colour";
import { testForm } from "@quorvel/forms/fields/testForm";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { showFrame, soon } from "./testFrame";

const SERVER = "http://sessions.example";
const PLAN = new Uint8Array(testForm({ price: { entries: "/FT /Tx" } }));
let server: TestSessionServer;

beforeEach(async () => {
  server = new TestSessionServer();
  playInPage(server, SERVER);
  setSessionServer(SERVER);
  // The form's store lives in a module and so outlasts the frame. One empty signer gives askBob
  // the "Signer 1" fields that it fills.
  requestForm.set({ signers: [emptySigner()] });
  const leave = await showFrame();
  await openBytes(PLAN, "plan.pdf");
  showRightPanel("signatures");
  await page.getByRole("button", { name: "Request signatures" }).click();
  return async () => {
    requestWatch.stop();
    showRightPanel(null);
    await leave();
    localStorage.clear();
  };
});
afterEach(() => void vi.unstubAllGlobals());

const field = (name: string) => page.getByRole("textbox", { name, exact: true });
const button = (name: string) => page.getByRole("button", { name, exact: true });
const toast = () => appStore.get().toast?.text;

/**
 * Takes corners in the PDF coordinates of the first page and turns them into pixels of the window,
 * so that the drag doesn't depend on zoom or scroll position.
 */
async function drag(from: readonly [number, number], to: readonly [number, number]): Promise<void> {
  const at = ([x, y]: readonly [number, number]) => engineInFront().pdfToClient(0, x, y)!;
  const layer = document.querySelector(".signing-fields")!;
  const send = (type: string, { x, y }: { readonly x: number; readonly y: number }) =>
    layer.dispatchEvent(
      new PointerEvent(type, { clientX: x, clientY: y, pointerId: 1, bubbles: true, cancelable: true }),
    );
  // The browser knows no active pointer 1, as these events are made by script, and a real capture
  // would throw. Only the next call is replaced, so each drag sets this anew.
  vi.spyOn(Element.prototype, "setPointerCapture").mockReturnValueOnce();
  send("pointerdown", at(from));
  send("pointermove", at(to));
  send("pointerup", at(to));
}

async function askBob(): Promise<void> {
  await userEvent.fill(field("Your e-mail"), "ann@site.example");
  await userEvent.fill(field("Signer 1 name"), "Bob");
  await userEvent.fill(field("Signer 1 e-mail"), "bob@site.example");
  await button("Draw field: signer 1").click();
  // A field of 3 by 2 units is refused, and the tool stays ready: the next drag, 100 by 40, draws
  // one without another press of the button.
  await drag([20, 20], [23, 22]);
  expect(toast()).toBe("Draw a bigger field");
  await expect.element(button("Send")).toBeDisabled();
  await drag([20, 20], [120, 60]);
  await button("Send").click();
  await soon(() => expect(toast()).toBe("Sent to Bob"));
}

/**
 * Needs askBob first, as the token belongs to the request that it sends. Signing goes straight
 * through the client, without the page that a signer would see.
 */
const bobSigns = () => signLink({ server: SERVER, token: server.linkOf("bob@site.example") }, "typed", "");

test("a drawing is sent with the field that was drawn, and its signed copy takes its place", async () => {
  await askBob();
  const { title, signers } = server.requests[0]!;
  expect([title, signers[0]!.field.page]).toEqual(["plan.pdf", 0]);
  // These are corners, not sizes: the field is 100 wide and 40 high. Rounding takes off what the
  // way through screen pixels may add.
  expect(signers[0]!.field.rect.map(Math.round)).toEqual([20, 20, 120, 60]);
  await expect.element(button("Send")).toBeDisabled(); // a second click must not send it again

  const before = frontDrawing();
  await bobSigns();
  await soon(() => expect(toast()).toBe("Everyone has signed plan.pdf. The signed copy is open."));
  expect(frontDrawing()).not.toBe(before);
  expect(viewerStore.get().tabs.tabs.map(({ name, dirty }) => [name, dirty])).toEqual([["plan.pdf", false]]);
});

test("a signed copy never takes the place of unsaved work", async () => {
  await askBob();
  const drawing = frontDrawing()!;
  const box = { x1: 10, y1: 10, x2: 40, y2: 40 };
  const { store } = engineInFront().requireMarkupEngine();
  store.add(createAnnotation("square", { page: 0, box, rotation: 0, colour: BLACK }));
  // Bob may sign only once the markup counts as unsaved, or the copy could still replace the
  // drawing.
  await soon(() => expect(isUnsaved(drawing)).toBe(true));
  await bobSigns();
  const news = "Everyone has signed plan.pdf. Save your markups, then open the signed copy from Signatures.";
  await soon(() => expect(toast()).toBe(news));
  expect([frontDrawing(), drawing.store.all().length]).toEqual([drawing, 1]);
});

test("a signed copy never takes the place of a drawing that a session works on", async () => {
  await askBob();
  const drawing = frontDrawing();
  const facts = {
    endedReason: null,
    snapshot: null,
    you: null,
    pending: 0,
    unshared: 0,
    asking: 0,
    unread: [],
    unreadByDoc: {},
  };
  // No session is joined; the store is only made to say so. The test adds no markup, so it is the
  // session that has to hold the copy back.
  liveStore.set({ ...facts, sessionId: "s", status: "open", docId: "d" });
  await bobSigns();
  await soon(() => expect(toast()).toBe("Everyone has signed plan.pdf. Open the signed copy from Signatures."));
  expect(frontDrawing()).toBe(drawing);
  liveStore.set(null);
});

test("several drawings: one that can't be read stops no other, and too many requests are refused before any is sent", async () => {
  await userEvent.fill(field("Your e-mail"), "ann@site.example");
  const people = Array.from({ length: 13 }, (_, index) => `Person ${index},p${index}@site.example`).join("\n");
  // The heading is row 1 and the people are rows 2 to 14, so Eve stands in row 15. The heading
  // isn't counted among the 14 rows read.
  const table = new File([`name,email\n${people}\nEve,nowhere`], "people.csv");
  await userEvent.upload(page.getByLabelText("Recipients file"), table);
  await expect.element(page.getByText("people.csv: 14 rows read, 13 added, 1 rejected.")).toBeVisible();
  await expect.element(page.getByText("Row 15: Not an e-mail address")).toBeVisible();
  await page.getByLabelText("Several drawings").click();
  const files = [new File([PLAN], "a.pdf"), new File(["nothing"], "b.pdf")];
  await userEvent.upload(document.querySelector<HTMLInputElement>("input[aria-label='Drawings to send']")!, files);

  await page.getByLabelText(/Each person signs a copy/).click();
  await button("Send").click();
  const refusal = "Up to 25 requests at a time (2 files for 13 people is 26)";
  await expect.element(page.getByText(refusal)).toBeVisible();
  expect(server.requests).toEqual([]);

  // Signers count from 1 and people from 0, so this removes Person 12. Now 2 files for 12 people
  // make 24 requests, within the limit. The 12 for b.pdf fail, as its content is no PDF.
  await button("Remove signer 13").click();
  await button("Send").click();
  await expect.element(page.getByText("12 of 24 requests sent")).toBeVisible();
  await expect.element(page.getByText("a.pdf (Person 0) - sent")).toBeInTheDocument();
  const failed = "b.pdf (Person 11) - not sent: That file could not be read as a PDF.";
  await expect.element(page.getByText(failed)).toBeInTheDocument();
  expect(server.requests.map(({ signers }) => signers.length)).toEqual(Array(12).fill(1));
  await expect.element(button("Remove a.pdf")).not.toBeInTheDocument(); // only what failed is left to be sent
});
