export interface XfdfWarning {
  readonly code: "unsupported-element" | "bad-attribute" | "bad-json" | "bad-measure" | "duplicate-id";
  readonly message: string;
  readonly elementName: string;
  readonly id?: string;
}

export interface XfdfReaderOptions {
  readonly onWarning?: (warning: XfdfWarning) => void;
  /** The user unit of a page; without it that of the markup's own measure counts, else 1. */
  readonly userUnitOf?: (page: number) => number;
  readonly idGenerator?: () => string;
  /** The name of the program that wrote the XFDF. */
  readonly producer?: string;
}
