/** Gives the event loop a turn. A message gets one sooner than a timer, which browsers hold back. */
export function yieldToLoop(): Promise<void> {
  return new Promise((resolve) => {
    if (typeof MessageChannel === "undefined") {
      setTimeout(resolve, 0);
      return;
    }
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(null);
  });
}

/**
 * For long work to await again and again: the event loop gets a turn whenever so many milliseconds are spent. `turn` is for
 * work that mustn't wait for one any more when the page closes.
 */
export function pauseEvery(milliseconds: number, turn = yieldToLoop): () => Promise<void> {
  let end = performance.now() + milliseconds;
  const pause = async () => {
    await turn();
    end = performance.now() + milliseconds;
  };
  return () => (performance.now() < end ? DONE : pause());
}

const DONE = Promise.resolve();
