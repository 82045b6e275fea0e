import type { Adapter } from "@app/adapter/engine/adapter";
import { makeAdapter } from "@app/adapter/engine/makeAdapter";
import { startEngine } from "@app/adapter/engine/startUp";
import { installTimeline } from "@app/drawings/undo-timeline/timeline";
import type { Drawing } from "@app/state/drawing/drawing";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { expect, vi } from "vitest";
import { watchDocument } from "./command-frame/pageFacts";

/** A drawing on the screen whose changes can be undone. */
interface OpenForCommands {
  readonly adapter: Adapter;
  readonly host: HTMLElement;
  readonly drawing: Drawing;
  readonly end: () => Promise<void>;
}

/** One engine serves all tests of a file. */
let engine: Promise<Adapter> | null = null;

/** For tests of commands: opens a file with all that the application has ready when a command runs. */
export async function openForCommands(bytes: Uint8Array): Promise<OpenForCommands> {
  engine ??= start();
  const adapter = await engine;
  const host = document.createElement("div");
  host.style.cssText = "width:800px;height:600px;position:relative";
  document.body.append(host);
  adapter.mount(host);
  const drawing = await inTurn((turn) => adapter.open(bytes, "plan.pdf", turn));
  await vi.waitFor(() => expect(drawing.ownMarkups).toBe("read"));
  const end = async () => {
    await inTurn((turn) => adapter.close(turn));
    host.remove();
  };
  return { adapter, host, drawing, end };
}

async function start(): Promise<Adapter> {
  const adapter = makeAdapter();
  setCurrentAdapter(adapter);
  await startEngine(adapter);
  installTimeline();
  watchDocument();
  return adapter;
}
