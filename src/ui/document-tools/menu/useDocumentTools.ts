import { useCustomTools } from "@app/commands/document-tools/action-lists/actionLists";
import { startRecording, useStepRecorder } from "@app/commands/document-tools/action-lists/recorder";
import { openFileToolDialog } from "@app/commands/document-tools/commands/toolDialogs";
import type { IconName } from "@app/model/tool-registry/icons";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { SESSION_REFUSALS } from "@app/state/engine-access/sessionPermissions";
import { useSessionAllows } from "@app/state/engine-access/useEngineAccess";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { useIsComparing } from "@app/state/viewer-store/useViewerStore";
import { COMPARISON_OPEN, NEEDS_DOCUMENT, PAGES_BUSY } from "@app/ui/menus/reasons";
import { documentTools } from "../catalogue";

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

export function useDocumentTools(): DocumentTools {
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  const { recording, steps } = useStepRecorder();
  const tools = useCustomTools();
  const isComparing = useIsComparing();
  const mayCopy = useSessionAllows("saveCopy");
  const always = isBusy ? PAGES_BUSY : null;
  const withDrawing = always ?? (isReady ? null : NEEDS_DOCUMENT);
  const withCopy = withDrawing ?? (mayCopy ? null : SESSION_REFUSALS.saveCopy);
  const reasons = { reading: withDrawing, sheet: isComparing ? COMPARISON_OPEN : withDrawing, files: always };
  return {
    catalogue: documentTools.map(({ use, ...tool }) => {
      return { ...tool, needsDrawing: use !== "files", why: use ? reasons[use] : withCopy };
    }),
    own: [
      {
        id: "customTools",
        label: "Custom tools",
        icon: "toolChest",
        needsDrawing: false,
        why: always,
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
            why: withDrawing,
            open: startRecording,
          },
      ...tools.map((tool) => ({
        id: `custom:${tool.id}`,
        label: tool.name,
        help: `Run ${tool.name}`,
        needsDrawing: true,
        why: withCopy ?? (tool.steps.length === 0 ? "It has no steps" : null),
        open: () => runCustomTool(tool.id),
      })),
    ],
  };
}

async function runCustomTool(id: string): Promise<void> {
  const { runActionOnOpenDrawing } = await import("@app/commands/document-tools/batch-runner/runOnOpenDrawing");
  await runActionOnOpenDrawing(id);
}
