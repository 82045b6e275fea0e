import { chooseTool } from "@app/commands/tool-choice/chooseTool";
import { appStore } from "@app/state/app-store/appStore";
import { Store } from "@app/state/store";
import { useStore } from "@app/state/useStore";
import type { DrawnKind } from "@quorvel/forms/fields/model/formDesign";

/** The design of a form, which goes on while the Forms tab is shown. */
export interface DesignState {
  readonly isEditing: boolean;
  /** What is drawn next. */
  readonly createKind: DrawnKind | null;
  /** Names of fields. */
  readonly selected: readonly string[];
}

export const designStore = new Store<DesignState>({ isEditing: false, createKind: null, selected: [] });

export function useDesign<Value>(selector: (state: DesignState) => Value): Value {
  return useStore(designStore, selector);
}

export const formFieldKinds: readonly { readonly kind: DrawnKind; readonly label: string }[] = [
  { kind: "text", label: "Text field" },
  { kind: "checkbox", label: "Check box" },
  { kind: "radio", label: "Radio button" },
  { kind: "dropdown", label: "Dropdown" },
  { kind: "list", label: "List box" },
  { kind: "signature", label: "Signature field" },
];

/** The same kind again puts it away. */
export function setCreateKind(kind: string | null): void {
  if (appStore.get().tool !== "select") chooseTool("select"); // the fields are drawn with the pointer of their own layer
  const found = formFieldKinds.find((known) => known.kind === kind)?.kind ?? null;
  designStore.set(({ createKind }) => ({ createKind: found === createKind ? null : found }));
}

export function selectFields(names: readonly string[]): void {
  designStore.set({ selected: names });
}
