/** What measuring reads of a font record; colour, underline and the like may stand beside it. */
export interface FontSpec {
  /** A family name, or a CSS-style list of names; absent means Helvetica. */
  readonly family?: string;
  /** In points. */
  readonly size: number;
  readonly bold?: boolean;
  readonly italic?: boolean;
  /** 100 to 900; decides over `bold` when present. */
  readonly weight?: number;
}

/** 100 to 900. */
export function fontWeight({ weight, bold }: FontSpec): number {
  if (Number.isFinite(weight)) return Math.min(900, Math.max(100, weight as number));
  return bold ? 700 : 400;
}
