import { chooseTool } from "@app/commands/tool-choice/chooseTool";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { frontDrawing } from "@app/state/drawing/front";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { ribbonHooks, startTabHooks } from "@app/state/engine-access/hooks/commandHooks";
import { askOnSheet, sheetAsk } from "@app/state/sheetAsk";
import { showRightPanel } from "@app/state/sidePanels";
import { looksSigned } from "@quorvel/forms/digital/verification/looksSigned";
import type { SignatureCheck } from "@quorvel/forms/digital/verification/signature-check/signatureCheck";
import type { SignaturePicture } from "@quorvel/forms/fields/signaturePicture";
import type { PageWidget } from "@quorvel/viewer/document/widgets/widgetRecords";
import type { ViewerLayer } from "@quorvel/viewer/viewer/pdf-viewer/layer";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer/pdfViewer";
import { formsStore } from "../formsStore";
import type { SignatureRole } from "../picture-signatures/drawnSignatures";
import { saveSignature } from "../picture-signatures/savedSignatures";
import { openSign, signaturesStore } from "../signing-client/signaturesState";
import { placeMark, placeSignature, signaturesOf, signInField } from "./fillMarkups";
import { type FillMark, type FillTool, fillStore, type SignatureRequest } from "./fillStore";

/** The tool that the tab had when it was left. */
let lastTool: FillTool | null = null;

/** Puts the marks and signatures of Fill and Sign on the sheet. Gives the function that ends it. */
export function installFillTools(): () => void {
  startTabHooks.ownInUse = () => (formsStore.get().model ? fillStore.get().tool !== null : null);
  ribbonHooks.pickOwn = (tab) => {
    if (tab !== "fillsign" || !lastTool) return false;
    armTool(lastTool);
    return true;
  };
  let { ribbon, tool } = appStore.get();
  const stop = appStore.subscribe(() => {
    const now = appStore.get();
    const isElsewhere = now.ribbon !== ribbon || now.tool !== tool;
    ({ ribbon, tool } = now);
    if (isElsewhere && fillStore.get().tool && !isArming) disarm();
  });
  return () => {
    stop();
    delete startTabHooks.ownInUse;
    delete ribbonHooks.pickOwn;
  };
}

let isArming = false;
let stopPlacing: (() => void) | null = null;

/** A click on the sheet puts it there from now on. */
function armTool(tool: FillTool): void {
  stopPlacing?.();
  isArming = true;
  if (appStore.get().tool !== "select") chooseTool("select");
  isArming = false;
  const viewer = callEngine("Filling in", (adapter) => adapter.engineHandles()?.viewer);
  if (!viewer) return;
  lastTool = tool.kind === "mark" ? tool : null;
  fillStore.set({ tool });
  const layer = new PlacingLayer(viewer);
  const removeLayer = viewer.addLayer(layer);
  const onKeyPress = (event: PointerEvent) => {
    if (event.isTrusted || event.button !== 0) return; // a pointer's press ends in a click on the layer
    event.stopPropagation();
    layer.place(event);
  };
  window.addEventListener("pointerdown", onKeyPress, true);
  const endAsk = askOnSheet("place");
  const stopGivingWay = sheetAsk.subscribe(disarm); // a press would answer who asks now, and leave a mark as well
  stopPlacing = () => {
    stopGivingWay();
    removeLayer();
    window.removeEventListener("pointerdown", onKeyPress, true);
    endAsk();
  };
}

export function disarm(): void {
  stopPlacing?.();
  stopPlacing = null;
  fillStore.set({ tool: null });
}

/** The same mark again puts the tool away. */
export function chooseFillMark(mark: FillMark): void {
  const { tool } = fillStore.get();
  if (tool?.kind === "mark" && tool.mark === mark) {
    disarm();
    lastTool = null;
  } else armTool({ kind: "mark", mark });
}

/** While a tool is in use it has the sheet to itself: neither fields nor markups take its clicks. */
class PlacingLayer implements ViewerLayer {
  readonly id = "fill-marks";
  readonly zIndex = 90;
  readonly #pages = new Map<number, HTMLElement>();

  constructor(private readonly viewer: PdfViewer) {}

  mount(page: number, root: HTMLElement): void {
    const element = document.createElement("div");
    element.className = "qv-fill-place";
    element.style.zIndex = String(this.zIndex);
    element.addEventListener("pointerdown", (event) => event.button === 0 && event.stopPropagation());
    element.addEventListener("click", (event) => {
      if (event.detail < 2) this.place(event); // the first half of a double click has placed it, or chosen it in a dialog
    });
    root.append(element);
    this.#pages.set(page, element);
  }

  update(): void {}

  unmount(page: number): void {
    this.#pages.get(page)?.remove();
    this.#pages.delete(page);
  }

  place({ clientX, clientY }: MouseEvent): void {
    const { viewer } = this;
    const found = viewer.pageAtViewer(viewer.clientToViewer(clientX, clientY));
    const { tool } = fillStore.get();
    if (!found || !tool) return;
    const { page, pdf: at } = found;
    const place = { page, at };
    callEngine("Filling in", () => {
      if (tool.kind === "mark") placeMark(tool.mark, place);
      else placeSignature(tool.role, tool.picture, place);
    });
    if (tool.kind === "picture") disarm();
  }
}

/** Opens the dialog in which a signature is made or chosen. */
export function askForSignature(request: SignatureRequest): void {
  fillStore.set({ dialog: request });
}

export function closeSignatureDialog(): void {
  fillStore.set({ dialog: null });
}

/** The dialog's answer. With `keep` the pair is there the next time. */
export function createFromDialog(signature: SignaturePicture, initials: SignaturePicture | null, keep: boolean): void {
  const { dialog } = fillStore.get();
  if (keep) saveSignature(signature, initials);
  closeSignatureDialog();
  const picture = dialog?.role === "initials" ? initials : signature;
  if (!dialog || !picture) return;
  if (dialog.purpose === "place") armTool({ kind: "picture", role: dialog.role, picture });
  else if (dialog.purpose === "field" && dialog.field !== undefined) signField(dialog.field, dialog.role, picture);
}

function signField(name: string, role: SignatureRole, picture: SignaturePicture): void {
  const widget = formsStore.get().model?.field(name)?.widgets[0];
  if (widget) callEngine("Signing", () => signInField(role, picture, widget));
}

/** Whether a drawn signature lies over a field: it can be moved and deleted like every markup. */
export function isSigned({ fieldName }: PageWidget): boolean {
  return formsStore.get().model?.field(fieldName)?.type === "signature" && signaturesOf(fieldName).length > 0;
}

/** What the file says of its digital signatures, also while they are still being checked. */
export async function digitalSignatures(): Promise<readonly Pick<SignatureCheck, "field" | "docMdp">[]> {
  const checked = signaturesStore.get().signatures;
  const bytes = frontDrawing()?.bytes;
  if (checked.length > 0 || !bytes || !looksSigned(bytes)) return checked;
  const { scanPdfSignatures } = await import("@quorvel/forms/digital/verification/revisions/scanSignatures");
  return (await scanPdfSignatures(bytes)).signatures;
}

/** The keyboard presses fields that are signed already, too: then the signature is selected. */
export async function pressSignatureField({ fieldName: field }: PageWidget): Promise<void> {
  const drawing = frontDrawing();
  const signatures = await digitalSignatures();
  if (frontDrawing() !== drawing) return;
  if (signatures.some((signature) => signature.field === field)) {
    showRightPanel("signatures"); // a picture over a digital signature would only hide it
    return;
  }
  const certified = signatures.find(({ docMdp }) => docMdp !== null)?.docMdp;
  if (certified === 1) return showToast("This drawing is certified without any changes: a signature would break that.");
  if (certified === 2) return openSign(field); // a drawn one is a markup, which the certification doesn't allow
  const there = callEngine("Signing", () => signaturesOf(field), drawing) ?? [];
  if (there.length === 0) {
    const role = /initial/i.test(field) ? "initials" : "signature";
    askForSignature({ role, purpose: "field", field });
    return;
  }
  callEngine("Signing", (engine) => engine.requireMarkupEngine().selection.set(there.map(({ id }) => id)), drawing);
}
