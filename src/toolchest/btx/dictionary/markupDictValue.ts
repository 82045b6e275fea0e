/** A value of a markup's dictionary, which .btx files hold in PDF syntax. */
export type MarkupDictValue =
  | null
  | boolean
  | number
  | readonly MarkupDictValue[]
  | ReadonlyMap<string, MarkupDictValue>
  | { readonly kind: "name"; readonly text: string }
  /** One character for each byte. */
  | { readonly kind: "string"; readonly bytes: string }
  | { readonly kind: "reference"; readonly num: number; readonly gen: number };
