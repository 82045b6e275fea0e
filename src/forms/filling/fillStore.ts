import { Store } from "@app/state/store";
import { useStore } from "@app/state/useStore";
import type { SignaturePicture } from "@quorvel/forms/fields/signaturePicture";
import type { SignatureRole } from "../picture-signatures/drawnSignatures";

export type FillMark = "check" | "cross" | "dot" | "date";

/** What a click on the sheet puts there. */
export type FillTool =
  | { readonly kind: "mark"; readonly mark: FillMark }
  | { readonly kind: "picture"; readonly role: SignatureRole; readonly picture: SignaturePicture };

/** What the signature that is being made is for. */
export interface SignatureRequest {
  readonly role: SignatureRole;
  readonly purpose: "field" | "place" | "save";
  /** The form field to be signed. */
  readonly field?: string;
}

export interface FillState {
  readonly tool: FillTool | null;
  /** Set while the signature dialog is open. */
  readonly dialog: SignatureRequest | null;
}

export const fillStore = new Store<FillState>({ tool: null, dialog: null });

export function useFill<Value>(selector: (state: FillState) => Value): Value {
  return useStore(fillStore, selector);
}
