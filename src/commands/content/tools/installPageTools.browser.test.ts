import { openForCommands } from "@app/commands/pages/testCommands";
import { appStore } from "@app/state/app-store";
import { applyToolToEngine } from "@app/state/engine-access";
import { testPage, testPdf } from "@quorvel/editing/pages/testPdfs";
import { RedactTool } from "@quorvel/tools/drawing/placement";
import { expect, test } from "vitest";
import { installPageTools } from ".";

test("the tools that change pages load when one is taken, and it is in hand then", async () => {
  const end = installPageTools();
  const { adapter, end: close } = await openForCommands(testPdf({ 3: testPage() }));
  const active = () => adapter.state.doc?.mk?.tools.active;
  appStore.set({ tool: "redact" });
  applyToolToEngine();
  expect(active()).not.toBeInstanceOf(RedactTool);
  await expect.poll(active).toBeInstanceOf(RedactTool);
  appStore.set({ tool: "select" });
  applyToolToEngine();
  await close();
  end();
});
