import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";

const MAX_LENGTH = 65_536;
const MAX_MEMBERS = 256;
const MAX_KEY_LENGTH = 256;

/** Another viewer's custom data, a JSON object, with its text members only; null when none is left. */
export function cleanCustomData(json: string): string | null {
  if (json === "" || json.length > MAX_LENGTH) return null;
  const data = parseJson(json);
  if (!isPlainObject(data)) return null;
  const members = Object.entries(data)
    .filter(([key, value]) => typeof value === "string" && isKey(key))
    .slice(0, MAX_MEMBERS);
  return members.length > 0 ? JSON.stringify(Object.fromEntries(members)) : null;
}

function isKey(key: string): boolean {
  return key !== "" && key.length <= MAX_KEY_LENGTH && key !== "__proto__";
}

/** The JSON text as the digits of a PDF hex string, in ASCII only. */
export function customDataHex(json: string): string {
  const ascii = json.replace(/[\u0080-\uffff]/g, (unit) => `\\u${hexadecimal(unit, 4)}`);
  return Array.from(ascii, (char) => hexadecimal(char, 2)).join("");
}

function hexadecimal(unit: string, digits: number): string {
  return unit.charCodeAt(0).toString(16).padStart(digits, "0");
}
