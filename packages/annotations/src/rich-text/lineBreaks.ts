/** Every line break as "\n". */
export function normaliseLineBreaks(text: string): string {
  return text.replace(/\r\n?/g, "\n");
}

/**
 * The texts of a body's runs with their line breaks as "\n". Programs end a paragraph by a break of its own, too: that
 * one and the paragraph's are the two halves of one.
 */
export function withPlainBreaks<Run extends { readonly text: string }>(runs: readonly Run[]): Run[] {
  return runs.map((run, index) => {
    const isHalf = run.text.endsWith("\r") && runs[index + 1]?.text.startsWith("\n");
    return { ...run, text: normaliseLineBreaks(isHalf ? run.text.slice(0, -1) : run.text) };
  });
}
