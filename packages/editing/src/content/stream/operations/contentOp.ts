/** A name without its slash, one character a byte. */
export interface NameOperand {
  readonly kind: "name";
  readonly name: string;
}

export interface StringOperand {
  readonly kind: "string";
  readonly bytes: Uint8Array;
  /** Written with hexadecimal digits. */
  readonly hex: boolean;
}

export interface DictOperand {
  readonly kind: "dict";
  readonly entries: ReadonlyMap<string, Operand>;
}

export type Operand = number | boolean | null | readonly Operand[] | NameOperand | StringOperand | DictOperand;

/**
 * One operation of a content stream. It is never altered: an edit puts a new record in its place. Records that come from
 * `parseContentStream` are written back with the bytes that they were read from, copies of them (`{ ...op, args }`) are
 * written anew.
 */
export interface ContentOp {
  /** The operator, "Tf" for instance; "BI" for a whole inline image. */
  readonly op: string;
  readonly args: readonly Operand[];
  /** What stands between "ID" and "EI" of an inline image. */
  readonly data?: Uint8Array;
}

export function nameOperand(name: string): NameOperand {
  return { kind: "name", name };
}

export function stringOperand(bytes: Uint8Array, hex = false): StringOperand {
  return { kind: "string", bytes, hex };
}

export function isNameOperand(value: Operand | undefined): value is NameOperand {
  return kindOf(value) === "name";
}

/** The layer that an operation begins a part of, as the page's resources name it. */
export function begunLayer({ op, args: [tag, layer] }: ContentOp): string | null {
  const isLayer = op === "BDC" && isNameOperand(tag) && tag.name === "OC" && isNameOperand(layer);
  return isLayer ? layer.name : null;
}

export function isStringOperand(value: Operand | undefined): value is StringOperand {
  return kindOf(value) === "string";
}

export function isDictOperand(value: Operand | undefined): value is DictOperand {
  return kindOf(value) === "dict";
}

/** `Array.isArray` doesn't tell a list that is only read from the other operands. */
export function isArrayOperand(value: Operand | undefined): value is readonly Operand[] {
  return Array.isArray(value);
}

function kindOf(value: Operand | undefined): string | null {
  return typeof value === "object" && value !== null && "kind" in value ? value.kind : null;
}

export function finiteOr(value: unknown, fallback = 0): number {
  return typeof value === "number" && Number.isFinite(value) ? value : fallback;
}
