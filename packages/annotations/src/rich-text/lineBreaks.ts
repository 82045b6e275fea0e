/** Every line break as "\n". */
export function normaliseLineBreaks(text: string): string {
  return text.replace(/\r\n?/g, "\n");
}
