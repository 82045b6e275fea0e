import { useCustomTools } from "@app/commands/document-tools/action-lists/actionLists";
import { startRecording, useStepRecorder } from "@app/commands/document-tools/action-lists/recorder";
import { openFileToolDialog } from "@app/commands/document-tools/commands/toolDialogs";
import type { IconName } from "@app/model/tool-registry/icons";
import { frontDrawing } from "@app/state/drawing/front";
import type { Command } from "@app/ui/menus/commands/command";
import { documentCommands } from "@app/ui/menus/commands/documentCommands";
import { type CommandFacts, useCommandFacts } from "@app/ui/menus/commands/facts";
import { whyNot } from "@app/ui/menus/commands/needs";
import { runCommand } from "@app/ui/menus/commands/runCommand";
import { NEEDS_DOCUMENT, PAGES_BUSY } from "@app/ui/menus/reasons";

/** A document tool as the menu and the command search offer it now. */
export interface OfferedTool {
  readonly id: string;
  readonly label: string;
  readonly icon?: IconName;
  readonly help?: string;
  /** Whether it works on the drawing in front. */
  readonly needsDrawing: boolean;
  /** Why it can't be used; null when it can. */
  readonly why: string | null;
  readonly open: () => unknown;
}

interface DocumentTools {
  readonly catalogue: readonly OfferedTool[];
  /** What people made of them: the recorder, and the tools that they put together. */
  readonly own: readonly OfferedTool[];
}

type ToolId = keyof typeof documentCommands;

/** They work on files alone. */
const WITHOUT_DRAWING: readonly ToolId[] = ["combine", "portfolio", "batch", "createPdf", "webpage"];

/** Nothing is done to a drawing, nor read from it, while its pages are being changed. */
function whyNotTool(command: Pick<Command, "needs">, needsDrawing: boolean, facts: CommandFacts): string | null {
  if (facts.isBusy) return PAGES_BUSY;
  return needsDrawing && facts.phase !== "ready" ? NEEDS_DOCUMENT : whyNot(command, facts);
}

/** Every document command, in the order of their table. */
function catalogue(facts: CommandFacts): readonly OfferedTool[] {
  return (Object.keys(documentCommands) as ToolId[]).map((id) => {
    const command: Command = documentCommands[id];
    const needsDrawing = !WITHOUT_DRAWING.includes(id);
    return {
      id,
      ...documentCommands[id].tool,
      needsDrawing,
      why: whyNotTool(command, needsDrawing, facts),
      open: () => runCommand(id),
    };
  });
}

export function useDocumentTools(): DocumentTools {
  const facts = useCommandFacts();
  const { recording, steps } = useStepRecorder();
  const tools = useCustomTools();
  const whyNotCopied = whyNotTool({ needs: ["copying"] }, true, facts);
  return {
    catalogue: catalogue(facts),
    own: [
      {
        id: "customTools",
        label: "Custom tools",
        icon: "toolChest",
        needsDrawing: false,
        why: whyNotTool({}, false, facts),
        open: () => openFileToolDialog({ kind: "custom" }),
      },
      recording
        ? {
            id: "stopRecording",
            label: `Stop recording (${steps.length})`,
            icon: "dot",
            needsDrawing: false,
            why: null,
            open: () => openFileToolDialog({ kind: "record" }),
          }
        : {
            id: "record",
            label: "Record steps",
            icon: "dot",
            needsDrawing: true,
            why: whyNotTool({}, true, facts),
            open: startRecording,
          },
      ...tools.map((tool) => ({
        id: `custom:${tool.id}`,
        label: tool.name,
        help: `Run ${tool.name}`,
        needsDrawing: true,
        why: whyNotCopied ?? (tool.steps.length === 0 ? "It has no steps" : null),
        open: () => runCustomTool(tool.id),
      })),
    ],
  };
}

async function runCustomTool(id: string): Promise<void> {
  const drawing = frontDrawing();
  const { runActionOnOpenDrawing } = await import("@app/commands/document-tools/batch-runner/runOnOpenDrawing");
  await runActionOnOpenDrawing(id, drawing);
}
