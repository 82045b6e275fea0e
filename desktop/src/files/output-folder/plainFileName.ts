/** Characters that some system has no room for in a name. */
const FORBIDDEN = /[\p{Cc}<>:"/\\|?*]/u;
/** Names of devices on Windows, where a file can't be called so, whatever its extension. */
const DEVICE = /^(?:con|prn|aux|nul|com\d|lpt\d)$/i;
const MAX_NAME = 120;

/** The name when it is a plain one that every system takes and that leads nowhere else; null otherwise. */
export function plainFileName(name: unknown): string | null {
  if (typeof name !== "string" || name.length === 0 || name.length > MAX_NAME) return null;
  const isPlain = !FORBIDDEN.test(name) && !name.endsWith(".") && name === name.trim();
  return isPlain && !DEVICE.test(name.split(".", 1)[0]!) ? name : null;
}
