import type { CommandLineSwitches } from "../platform/browser/engineSwitches";

/** The most that each page and worker sets aside for new objects, in megabytes. */
const MAX_SEMI_SPACE_MB = 4;
const GPU_DISCARDABLE_SWITCH = "force-gpu-mem-discardable-limit-mb";
const GPU_DISCARDABLE_LIMIT_MB = 32;

const ENGINE_FLAGS = "js-flags";

/** The script engine's flags: of two that clash the later one, which the command line gave, holds. */
function memoryJsFlags(given: string | null): string {
  return [`--max-semi-space-size=${MAX_SEMI_SPACE_MB}`, given?.trim()].filter(Boolean).join(" ");
}

/** They must be set before the browser starts. */
export function applyMemorySwitches(switches: CommandLineSwitches): void {
  switches.set(ENGINE_FLAGS, memoryJsFlags(switches.get(ENGINE_FLAGS)));
  if (!switches.get(GPU_DISCARDABLE_SWITCH)) switches.set(GPU_DISCARDABLE_SWITCH, String(GPU_DISCARDABLE_LIMIT_MB));
}
