/*
 * Tests the signing-request panel in a real browser, together with the sheet geometry and the
 * field layer it relies on. Each test gets a new TestSessionServer, tied to the SERVER address by
 * playInPage, and a newly mounted panel. The form store, the sign-in and localStorage outlive a
 * single test, which is why they are dealt with again after each one. What was sent is read from
 * the server's own list of requests, not just from the texts in the panel.
 */
import "@app/widgets/look";
import { openBytes } from "@app/drawings/opening/openBytes";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { makePageView } from "@quorvel/core/geometry/page";
import { testForm } from "@quorvel/forms/fields/testForm";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer/pdfViewer";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { setProfile, setSessionServer } from "../../hubSettings";
import { keepSignIn } from "../../server-sign-in/signIns";
import { register } from "../../server-sign-in/signingIn";
import { playInPage } from "../../test-server/playInPage";
import { TestSessionServer } from "../../test-server/TestSessionServer";
import { requestWatch } from "../client/requestWatch";
import { layOutPlaces } from "../client/signaturePlaces";
import { copySheets } from "./drawingCopies";
import { FieldLayer } from "./FieldLayer";
import { RequestSignaturesPanel } from "./RequestSignaturesPanel";
import { currentSender, emptySigner, requestForm } from "./requestForm";

const SERVER = "http://sessions.example";
let server: TestSessionServer;
let root: Root;

beforeEach(async () => {
  server = new TestSessionServer();
  playInPage(server, SERVER);
  setSessionServer(SERVER);
  setProfile({ name: "Ann", email: "ann@site.example" });
  const host = document.body.appendChild(document.createElement("div"));
  host.style.width = "360px";
  root = createRoot(host);
  root.render(<RequestSignaturesPanel />);
  // React renders after root.render has returned, so this waits until the panel is really on the
  // page. Without it a test could reach for inputs that don't exist yet.
  await expect.element(page.getByRole("textbox", { name: "Signer 1 name" })).toBeVisible();
  // Vitest runs a function returned from beforeEach as cleanup once the test is over.
  return () => {
    root.unmount();
    host.remove();
  };
});
afterEach(() => {
  requestWatch.stop();
  keepSignIn(SERVER, null);
  // The store lives in its module, so the rows and results of one test would otherwise still be in
  // the list when the next one mounts the panel.
  requestForm.set({
    email: null,
    signers: [emptySigner()],
    files: [],
    results: [],
    rejected: [],
    imported: "",
    isBulk: false,
  });
  vi.unstubAllGlobals();
  localStorage.clear();
});

const button = (name: string) => page.getByRole("button", { name, exact: true });
const pick = (label: string, ...files: File[]) =>
  userEvent.upload(document.querySelector<HTMLInputElement>(`input[aria-label='${label}']`)!, files);
/**
 * By default a small real PDF with one text field. Passing other content makes a file that is a
 * PDF by name and type only.
 */
const pdf = (name: string, content: BlobPart = new Uint8Array(testForm({ price: { entries: "/FT /Tx" } }))) =>
  new File([content], name, { type: "application/pdf" });
/**
 * One line for each request that reached the server, the title followed by the names of its
 * signers, as in "a.pdf: Bob".
 */
const sent = () => server.requests.map(({ title, signers }) => `${title}: ${signers.map(({ name }) => name).join()}`);

test("people of a table sign several drawings, and only what was not sent is sent again", async () => {
  await pick(
    "Recipients file",
    new File(["Bob,bob@site.example\nCat,cat@site\nDan,dan@site.example,,,b.pdf"], "people.csv"),
  );
  await expect.element(page.getByText("people.csv: 3 rows read, 2 added, 1 rejected.")).toBeVisible();
  await expect.element(page.getByText("Row 2: Not an e-mail address")).toBeVisible();
  await userEvent.fill(page.getByRole("textbox", { name: "E-mail", exact: true }), "cat@site.example");
  await button("Add").click();
  await expect.element(page.getByRole("textbox", { name: "Signer 3 name" })).toHaveValue("Cat");

  await page.getByRole("checkbox", { name: "Several drawings" }).click();
  await pick("Drawings to send", pdf("a.pdf"), pdf("b.pdf", "no drawing"));
  await page.getByRole("checkbox", { name: /^Each person signs/ }).click();
  await button("Send").click();
  // Bob and Cat name no file, so both are asked for a.pdf and b.pdf, while Dan's row names b.pdf
  // alone. That makes 2 requests for a.pdf and 3 for b.pdf, 5 in all. The content of b.pdf is no
  // PDF, so its three fail and 2 are sent.
  await expect.element(page.getByText("2 of 5 requests sent")).toBeVisible();
  expect(sent()).toEqual(["a.pdf: Bob", "a.pdf: Cat"]);
  expect(page.getByText("b.pdf (Dan) - not sent: That file could not be read as a PDF.").elements()).toHaveLength(1);
  // A file whose requests all went out leaves the list; one with a failure stays, ready for
  // another try.
  expect(requestForm.get().files.map(({ name }) => name)).toEqual(["b.pdf"]);
  await expect.element(page.getByRole("list", { name: "Signers of a.pdf" }).first()).toBeVisible();
});

test("whoever is signed in sends from their account, whatever was typed before", async () => {
  const email = page.getByRole("textbox", { name: "Your e-mail" });
  await userEvent.fill(email, "eve@site.example");
  await userEvent.keyboard("{Enter}");
  // Nobody is signed in yet, so the typed address wins over the one in the profile. After
  // registering, that of the account wins over both.
  expect(currentSender().email).toBe("eve@site.example");
  await register(SERVER, "ann@site.example", "Ann", "correct horse");
  await expect.element(email).toHaveValue("ann@site.example");
  await expect.element(email).toBeDisabled();
  expect(currentSender()).toEqual({ server: SERVER, email: "ann@site.example" });
});

test("on a sheet with a larger unit a box is as large on paper as on any other", async () => {
  const file = new TestFile();
  file.object(1, "<< /Type /Catalog /Pages 2 0 R >>");
  file.object(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 >>");
  file.object(3, "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 200 300] /UserUnit 10 >>");
  const sheets = await copySheets(file.table([1, 2, 3], "/Root 1 0 R").bytes());
  // One unit is 10 points here, so the box of 18 by 4.8 units keeps its size on paper. The gap of
  // 3.6 units to the right and bottom edges is 36 points.
  const rect = { x1: 178.4, y1: 3.6, x2: 196.4, y2: 8.4 }; // 180 by 48 points
  expect(layOutPlaces(sheets, null, 1)).toMatchObject({ places: [{ page: 0, rect }] });
});

test("a signer's field lies where it was drawn, with the name upright, also on a turned sheet", async () => {
  setCurrentAdapter(fakeAdapter());
  // With the fake adapter in place a single byte will do as the content of the file.
  const { id: drawingId, pageIds } = (await openBytes(new Uint8Array(1), "plan.pdf"))!;
  const rect = { x1: 10, y1: 20, x2: 40, y2: 120 };
  requestForm.set({ signers: [{ ...emptySigner(), name: "Bob", field: { drawingId, pageId: pageIds[0]!, rect } }] });
  const sheet = document.body.appendChild(document.createElement("div"));
  const turned = { cropBox: { x1: 0, y1: 0, x2: 200, y2: 300 }, rotation: 90 } as const;
  new FieldLayer({} as PdfViewer).mount(0, sheet, makePageView(turned, { zoom: 2 }));
  const { left, top, width, height, transform } = getComputedStyle(sheet.querySelector(".signing-fields > div")!);
  // A quarter turn swaps the axes: left comes from y1 (20 × 2 = 40) and top from x1 (10 × 2 = 20).
  // The width is the 100 units of y and the height the 30 units of x, both doubled. No transform
  // means that the box itself isn't turned, which keeps the name upright.
  expect([left, top, width, height, transform]).toEqual(["40px", "20px", "200px", "60px", "none"]);
  sheet.remove();
});
