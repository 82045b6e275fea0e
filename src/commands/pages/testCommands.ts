import type { Adapter } from "@app/adapter/engine/adapter";
import { TestScreen } from "@app/adapter/engine/testScreen";
import { installTimeline } from "@app/drawings/undo-timeline";
import type { Drawing } from "@app/state/drawing";
import { setCurrentAdapter } from "@app/state/engine-access";
import { watchDocument } from "./command-frame";

/** A drawing on the screen whose changes can be undone. */
interface OpenForCommands {
  readonly adapter: Adapter;
  readonly host: HTMLElement;
  readonly drawing: Drawing;
  readonly end: () => Promise<void>;
}

/** For tests of commands: opens a file with all that the application has ready when a command runs. */
export async function openForCommands(bytes: Uint8Array): Promise<OpenForCommands> {
  const screen = await TestScreen.start();
  setCurrentAdapter(screen.adapter);
  const offs = [installTimeline(), watchDocument()];
  const drawing = await screen.open(bytes);
  const end = async () => {
    await screen.end();
    for (const off of offs) off();
  };
  return { adapter: screen.adapter, host: screen.host, drawing, end };
}
