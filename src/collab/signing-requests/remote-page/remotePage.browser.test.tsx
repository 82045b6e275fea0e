/*
 * Runs the signing page in a browser against a session server that is played inside the page, and
 * checks both what the signer sees and what the server then holds. Before each test a fresh server
 * gets one request with Bob as its signer, and the page is rendered with the token of his link.
 * The tests work the page by roles and labels, then read the answer straight from `server`.
 */
import "@app/widgets/look";
import { rectFromCoords } from "@quorvel/core/geometry/rect";
import { testForm } from "@quorvel/forms/fields/testForm";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { playInPage } from "../../test-server/playInPage";
import { TestSessionServer } from "../../test-server/TestSessionServer";
import { sendRequest } from "../client/signingRequests";
import { RemoteSigningPage } from "./RemoteSigningPage";

const SERVER = "http://sessions.example";
const SENDER = { server: SERVER, email: "ann@site.example" };
const place = { page: 0, rect: rectFromCoords(20, 20, 120, 60) };
let server: TestSessionServer;
let root: Root;

// The order counts: the server must be in place before the request is sent, and the request must
// exist before Bob has a link. Waiting for the text keeps a test from starting on a half-loaded
// page. Vitest runs the returned function after the test.
beforeEach(async () => {
  server = new TestSessionServer();
  playInPage(server, SERVER);
  const signers = [{ name: "Bob", email: "bob@site.example", place }];
  await sendRequest(SENDER, { title: "plan.pdf", pdf: testForm({ price: { entries: "/FT /Tx" } }), signers });
  const host = document.body.appendChild(document.createElement("div"));
  root = createRoot(host);
  root.render(<RemoteSigningPage server={SERVER} token={server.linkOf("bob@site.example")} />);
  await expect.element(page.getByText("Your signature goes here")).toBeVisible();
  return () => {
    root.unmount();
    host.remove();
  };
});
afterEach(() => {
  vi.unstubAllGlobals();
  localStorage.clear();
});

/**
 * Without `exact` a name also matches as part of a longer one, so "Sign" could find other labels
 * that contain it.
 */
const button = (name: string) => page.getByRole("button", { name, exact: true });
const sent = () => server.requests[0]!.signers[0]!.sent as Readonly<Record<string, string>>;

/** How many dark points a picture has. */
async function inkOf(address: string): Promise<number> {
  const picture = new Image();
  picture.src = address;
  await picture.decode();
  const canvas = Object.assign(document.createElement("canvas"), { width: picture.width, height: picture.height });
  const context = canvas.getContext("2d")!;
  context.drawImage(picture, 0, 0);
  const { data } = context.getImageData(0, 0, canvas.width, canvas.height);
  // Each pixel takes four bytes, the last being its opacity, so indexes 3, 7, 11 and so on are
  // looked at. Colour plays no part, and an empty transparent pad counts 0.
  return data.filter((value, index) => index % 4 === 3 && value > 128).length;
}

test("the signer sees the drawing and signs with their typed name", async () => {
  await expect.element(page.getByText("ann@site.example asks Bob to sign")).toBeVisible();
  await expect.poll(() => document.querySelector<HTMLCanvasElement>(".sheet canvas")!.width).toBeGreaterThan(100);
  await userEvent.clear(page.getByLabelText("Your name"));
  await expect.element(button("Sign")).toBeDisabled();
  await userEvent.fill(page.getByLabelText("Your name"), "Robert");
  await button("Sign").click();
  await expect.element(page.getByText("Signed. Thank you.")).toBeVisible();
  expect(sent().kind).toBe("typed");
  // The typed pad is 720 by 240 pixels, so a blank one would give 0 of 172,800 and a written name
  // gives well over 500.
  expect(await inkOf(sent().image!)).toBeGreaterThan(500);
  expect(document.querySelector(".sheet")).toBeNull();
});

test("only pictures are taken for a signature, and a refusal leaves the panel as it is", async () => {
  await page.getByRole("tab", { name: "Picture" }).click();
  const picker = document.querySelector<HTMLInputElement>("input[aria-label='Signature picture']")!;
  // Name and type both claim a PNG, but the contents are text: the refusal must come from the
  // bytes.
  await userEvent.upload(picker, new File(["<svg onload=alert(1)>"], "bob.png", { type: "image/png" }));
  await expect.element(page.getByText("Pick a PNG or JPEG picture up to 1 MB")).toBeVisible();
  await expect.element(button("Sign")).toBeDisabled();

  // The first click only opens the other view, where the button of the same name waits for a
  // reason.
  await button("Decline").click();
  await expect.element(button("Decline")).toBeDisabled();
  await userEvent.fill(page.getByLabelText("Reason"), " Wrong sheet ");
  // Changed behind the page's back, so the first try is refused. Once the status is "out" again,
  // the same click succeeds without the reason being typed anew.
  server.requests[0]!.status = "cancelled";
  await button("Decline").click();
  await expect.element(page.getByText("This link no longer works.")).toBeVisible();
  server.requests[0]!.status = "out";
  await button("Decline").click();
  await expect.element(page.getByText("Declined. The sender has been told.")).toBeVisible();
  expect(sent()).toEqual({ reason: "Wrong sheet" });
});

test("a drawn signature is still there after a look at the other answers, and is what is sent", async () => {
  await page.getByRole("tab", { name: "Draw" }).click();
  const pad = page.getByRole("img", { name: "Draw your signature: write here" });
  await userEvent.dragAndDrop(pad, pad, { sourcePosition: { x: 20, y: 20 }, targetPosition: { x: 200, y: 90 } });
  await button("Decline").click();
  await userEvent.fill(page.getByLabelText("Reason"), "Wrong sheet");
  await button("Back").click();
  // Going by Type unmounts the ink pad, so the strokes can only come back from the draft.
  for (const name of ["Type", "Draw"]) await page.getByRole("tab", { name }).click();
  await button("Sign").click();
  await expect.element(page.getByText("Signed. Thank you.")).toBeVisible();
  expect(sent().kind).toBe("drawn");
  expect(await inkOf(sent().image!)).toBeGreaterThan(100);
});
