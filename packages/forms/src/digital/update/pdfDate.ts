/** "D:20261231173000Z". */
export function pdfDate(milliseconds: number): string {
  // Cuts after the seconds of the UTC time, dropping fractions.
  return `D:${new Date(milliseconds).toISOString().slice(0, 19).replace(/\D/g, "")}Z`;
}
