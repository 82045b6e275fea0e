import { type RangeReadOptions, shareDelay } from "../files/rangeRead";

/** What a development run may change about files. An installed application has none of it. */
export interface DevelopmentSwitches {
  readonly ranged?: RangeReadOptions;
  /** How long a read of so many bytes takes longer, as on a slow network share. */
  readonly readDelay?: (bytes: number) => number;
  readonly appendIsOff?: boolean;
  /** Signing may ask servers on this computer, where a test authority runs. */
  readonly allowsLocalAuthority?: boolean;
}

export function readDevelopmentSwitches(isPackaged: boolean, settings = process.env): DevelopmentSwitches {
  if (isPackaged) return {};
  const minBytes = Number(settings.QUORVEL_PDF_RANGED_MIN_BYTES);
  return {
    ranged: { enabled: settings.QUORVEL_PDF_RANGED !== "0", minBytes: minBytes > 0 ? minBytes : undefined },
    readDelay: shareDelay(settings.QUORVEL_PDF_TEST_SHARE),
    appendIsOff: settings.QUORVEL_PDF_APPEND === "0",
    allowsLocalAuthority: settings.QUORVEL_PDF_TEST_AUTHORITY === "1",
  };
}
