import { readPageActions } from "../navigation/pageActions";

/** What a page does when it opens matters less than turning it: a file that can't be read has no actions. */
self.onmessage = async ({ data }: MessageEvent<{ readonly bytes: Uint8Array }>) => {
  const actions = await readPageActions(data.bytes).catch(() => []);
  self.postMessage({ actions });
};
