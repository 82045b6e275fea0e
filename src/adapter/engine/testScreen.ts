import type { ToolKind } from "@app/model/tool-registry/toolRegistry";
import { appStore } from "@app/state/app-store/appStore";
import { inTurn } from "@app/state/drawing/turns";
import { handOverTool } from "@app/state/engine-access/engineCommands";
import type { Point } from "@quorvel/core/geometry/geometry";
import type { Adapter } from "./adapter";
import { makeAdapter } from "./makeAdapter";
import { startEngine } from "./startUp";

/** For tests: an adapter that shows drawings on the page, and a mouse that clicks on them. */
export class TestScreen {
  readonly host = document.createElement("div");
  /** The keys that are held down while the mouse does something. */
  held: EventModifierInit = {};

  private constructor(readonly adapter: Adapter) {}

  static async start(): Promise<TestScreen> {
    appStore.reset();
    const screen = new TestScreen(makeAdapter());
    screen.host.style.cssText = "width:900px;height:700px;position:relative";
    document.body.append(screen.host);
    await startEngine(screen.adapter);
    screen.adapter.mount(screen.host);
    return screen;
  }

  /** Opens a file and waits for its markups. */
  async open(bytes: Uint8Array, name = "plan.pdf") {
    const drawing = await inTurn((turn) => this.adapter.open(bytes, name, turn));
    await this.adapter.settleBackgroundWork("reading");
    return drawing;
  }

  async end(): Promise<void> {
    await inTurn((turn) => this.adapter.close(turn));
    this.host.remove();
  }

  choose(tool: ToolKind): void {
    appStore.set({ tool });
    handOverTool(this.adapter);
  }

  /** Presses at the first of the points, in PDF units of the first page, and lets go at the last. */
  drag(...points: readonly (readonly [x: number, y: number])[]): void {
    const path = points.map(([x, y]) => ({ x, y }));
    this.#fire("pointermove", path[0], 0);
    this.#fire("pointerdown", path[0], 1);
    for (const point of path) this.#fire("pointermove", point, 1);
    this.#fire("pointerup", path[path.length - 1], 0);
  }

  #fire(name: string, point: Point, buttons: number): void {
    const client = this.adapter.pdfToClient(0, point.x, point.y);
    if (!client) throw new Error("nothing is shown");
    const place = { clientX: client.x, clientY: client.y };
    const facts = { pointerId: 1, pointerType: "mouse", button: 0, buttons, bubbles: true, cancelable: true };
    const kind = name === "dblclick" ? MouseEvent : PointerEvent;
    this.adapter.state.viewer?.element.dispatchEvent(new kind(name, { ...facts, ...place, ...this.held }));
  }

  doubleClick(x: number, y: number): void {
    this.#fire("dblclick", { x, y }, 0);
  }

  /** Moves the mouse there without pressing. */
  hover(x: number, y: number): void {
    this.#fire("pointermove", { x, y }, 0);
  }

  click(x: number, y: number): void {
    this.drag([x, y]);
  }
}

export async function samplePlan(): Promise<Uint8Array> {
  return new Uint8Array(await (await fetch("/samples/sample-plan.pdf")).arrayBuffer());
}
