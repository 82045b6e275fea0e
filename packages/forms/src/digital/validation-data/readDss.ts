import { hexText } from "@quorvel/core/hexText";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { PdfDict, PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { parseDer } from "../asn1/derReader";
import { digest } from "../keys/provider/digests";

/** DER values of each kind. */
export interface ValidationLists {
  readonly certs: readonly Uint8Array[];
  readonly crls: readonly Uint8Array[];
  readonly ocsps: readonly Uint8Array[];
}

/** A file's own store of what its signatures are checked with. */
export interface DssContents extends ValidationLists {
  /** What belongs to single signatures; see `vriKeys`. */
  readonly vri: ReadonlyMap<string, ValidationLists>;
}

/** How much of a store is looked at. */
const MAX_STORED = 2000;

/** Gives an empty store where there is none, or none that can be read without a key. */
export function readDss(file: Uint8Array | PdfObjects): DssContents {
  const objects = file instanceof PdfObjects ? file : PdfObjects.open(file);
  const catalog = objects.dict(objects.trailer?.entries.get("Root"));
  const store = objects.encrypted ? undefined : objects.dict(catalog?.entries.get("DSS"));
  const records = [...(objects.dict(store?.entries.get("VRI"))?.entries ?? [])].slice(0, MAX_STORED);
  const vri = records.map(([key, value]) => {
    const record = objects.dict(value);
    return [key.toUpperCase(), listsOf(objects, record, ["Cert", "CRL", "OCSP"])] as const;
  });
  return { ...listsOf(objects, store, ["Certs", "CRLs", "OCSPs"]), vri: new Map(vri) };
}

function listsOf(
  objects: PdfObjects,
  dict: PdfDict | undefined,
  [certs, crls, ocsps]: readonly [string, string, string],
): ValidationLists {
  const list = (key: string) => storedItems(objects, dict?.entries.get(key)).map(({ data }) => data);
  return { certs: list(certs), crls: list(crls), ocsps: list(ocsps) };
}

/** The streams of a list, which may be a single stream. */
export function storedItems(
  objects: PdfObjects,
  value: PdfValue | undefined,
): { readonly item: PdfValue; readonly data: Uint8Array }[] {
  const items = objects.array(value) ?? (value === undefined ? [] : [value]);
  return items.slice(0, MAX_STORED).flatMap((item) => {
    const data = objects.streamData(item);
    return data ? [{ item, data }] : [];
  });
}

/** The keys that a signature's own data may stand under: programs differ in whether its padding counts. */
export async function vriKeys(contents: Uint8Array): Promise<string[]> {
  const keyOf = async (bytes: Uint8Array) => hexText(await digest("SHA-1", bytes)).toUpperCase();
  const keys = [await keyOf(contents)];
  const length = valueLength(contents);
  if (length !== null && length < contents.length) keys.push(await keyOf(contents.subarray(0, length)));
  return keys;
}

/** Null for what is no DER value. */
function valueLength(bytes: Uint8Array): number | null {
  try {
    return parseDer(bytes, true).bytes.length;
  } catch {
    return null;
  }
}
