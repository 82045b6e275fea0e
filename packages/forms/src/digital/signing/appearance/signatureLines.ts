/** "2026-12-31 17:30 UTC". */
function timeText(milliseconds: number): string {
  return `${new Date(milliseconds).toISOString().slice(0, 16).replace("T", " ")} UTC`;
}

/** The text of a visible signature. */
export function signerLines(name: string, time: number, reason?: string): string[] {
  const lines = [`Digitally signed by ${name}`, `Date: ${timeText(time)}`];
  return reason ? [...lines, `Reason: ${reason}`] : lines;
}

/** The text under the picture of a seal. */
export function sealLines(name: string, time: number): string[] {
  return [`Digitally sealed by ${name}`, `Date: ${timeText(time)}`];
}
