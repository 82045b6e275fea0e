export function hasPdfName(name: string): boolean {
  return /\.pdf$/i.test(name);
}

/** Some names have no ending, and browsers don't tell the type of every file. */
export function isPdfFile({ name, type }: { readonly name: string; readonly type?: string }): boolean {
  return hasPdfName(name) || type === "application/pdf";
}

/** Files may have something before their first line. */
const HEAD = 1024;

/** Whether these bytes are a PDF, whatever their file is called. */
export function isPdfContent(bytes: Uint8Array): boolean {
  return new TextDecoder("latin1").decode(bytes.subarray(0, HEAD)).includes("%PDF-");
}
