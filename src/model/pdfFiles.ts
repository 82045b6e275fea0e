export function hasPdfName(name: string): boolean {
  return /\.pdf$/i.test(name);
}

/** Some names have no ending, and browsers don't tell the type of every file. */
export function isPdfFile({ name, type }: { readonly name: string; readonly type?: string }): boolean {
  return hasPdfName(name) || type === "application/pdf";
}
