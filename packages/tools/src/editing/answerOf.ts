/** What a callback of the drawing's owner answers: nothing when it fails, so that no edit stops for it. */
export function answerOf<Answer>(ask: () => Answer): Answer | undefined {
  try {
    return ask();
  } catch {
    return undefined;
  }
}
