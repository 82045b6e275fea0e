import { Store } from "@app/state/store";
import { useStore } from "@app/state/useStore";
import type { FormModel } from "@quorvel/forms/fields/model/formModel";

/** The form of the drawing in front. */
export interface FormsState {
  /** Null until the fields are read. */
  readonly model: FormModel | null;
  /** Another one after every change of the model, which stays the same object. */
  readonly version: number;
  /** The field that has the focus, or had it last. */
  readonly current: string | null;
}

export const formsStore = new Store<FormsState>({ model: null, version: 0, current: null });

export function useForms<Value>(selector: (state: FormsState) => Value): Value {
  return useStore(formsStore, selector);
}
