import { chooseRibbonTab, chooseTool } from "@app/commands/tool-choice/chooseTool";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { frontDrawing } from "@app/state/drawing/front";
import type { DocMdpLevel } from "@quorvel/forms/digital/verification/revisions/signaturesAndChanges";
import { designStore, setCreateKind } from "../design/designStore";
import { formsStore } from "../formsStore";
import type { PlacedSignature } from "../signing-client/placedSignatures";
import { openSign, type SignaturesState } from "../signing-client/signaturesState";
import type { SignTarget } from "../signing-client/signing";

/** Where a signature can go, as the dialog lists it. */
export interface TargetChoice {
  readonly value: string;
  readonly label: string;
  readonly target: SignTarget | "new";
  readonly placed?: PlacedSignature;
}

export function targetChoices(
  placed: readonly PlacedSignature[],
  { signatures, unsigned }: Pick<SignaturesState, "signatures" | "unsigned">,
): readonly TargetChoice[] {
  const signed = new Set(signatures.map(({ field }) => field));
  const pages = new Map(unsigned.map(({ field, page }) => [field, page]));
  for (const field of signatureFields()) if (!pages.has(field.name)) pages.set(field.name, field.page);
  return [
    ...placed.map((signature, index): TargetChoice => {
      const { id, page, stamp, unsignedSeal } = signature;
      const what = unsignedSeal ? "My seal" : stamp ? "My stamp" : "My signature";
      const number = placed.length > 1 ? ` (${index + 1})` : "";
      const label = `${what} on page ${page + 1}${number}`;
      return { value: `placed:${id}`, label, target: { kind: "placed", id }, placed: signature };
    }),
    ...[...pages].flatMap(([field, page]): TargetChoice[] => {
      if (signed.has(field)) return [];
      const label = page === null ? `Field ${field}` : `Field ${field}, page ${page + 1}`;
      return [{ value: `field:${field}`, label, target: { kind: "field", field } }];
    }),
    { value: "invisible", label: "Invisible", target: { kind: "invisible" } },
    { value: "new", label: "Draw a new field...", target: "new" },
  ];
}

/**
 * Whoever certifies a form leaves its fields to those who fill it in. A review stamp tells when something was reviewed, and
 * by whom: it becomes a signature only when the person chooses it.
 */
export function usualChoice(choices: readonly TargetChoice[], certifies: boolean): TargetChoice {
  const isUsual = ({ target, placed }: TargetChoice) => {
    if (placed?.stamp && !placed.unsignedSeal) return false;
    return !certifies || (target !== "new" && target.kind !== "field");
  };
  return choices.find(isUsual) ?? choices[0];
}

/** Those of the form that is on the screen. */
function signatureFields(): readonly { readonly name: string; readonly page: number | null }[] {
  const fields = formsStore.get().model?.fields ?? [];
  return fields
    .filter(({ type }) => type === "signature")
    .map(({ name, widgets }) => ({ name, page: widgets[0]?.page ?? null }));
}

/** Lets the person draw a field for the signature, and goes on with signing it. */
export function drawFieldToSign(certify?: DocMdpLevel): void {
  const drawing = frontDrawing();
  const known = new Set(signatureFields().map(({ name }) => name));
  const { ribbon, tool } = appStore.get();
  chooseRibbonTab("forms");
  if (designStore.get().createKind !== "signature") setCreateKind("signature");
  showToast("Drag a box on the sheet for the signature.");
  const follow = () => {
    if (appStore.get().ribbon !== "forms") return stop(); // the person went on to something else
    const front = frontDrawing();
    if (front !== drawing) {
      if (front) stop(); // without one the drawing is only being shown anew
      return;
    }
    const added = signatureFields().find(({ name }) => !known.has(name));
    if (!added) return;
    stop();
    chooseRibbonTab(ribbon);
    if (appStore.get().tool !== tool) chooseTool(tool); // the tab has brought one of its own
    openSign(added.name, certify);
  };
  const stops = [formsStore.subscribe(follow), appStore.subscribe(follow)];
  const stop = () => {
    for (const end of stops) end();
  };
}
