import "@app/widgets/look";
import { ocrStore } from "@app/commands/ocr/ocrStore";
import { ScaleOptions } from "@app/measure/scale/scale-control/ScaleOptions";
import { scaleScopeStore } from "@app/measure/scale/scaleChoice";
import { FindSimilarDialog } from "@app/search/symbols/dialog/FindSimilarDialog";
import { changeSettings } from "@app/search/symbols/dialog/findSimilarStore";
import { appStore } from "@app/state/app-store/appStore";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { SplitDialog } from "@app/ui/document-tools/split/SplitDialog";
import { BatesDialog } from "@app/ui/document-tools/stamps/BatesDialog";
import { PostScriptDialog } from "@app/ui/export/dialogs/PostScriptDialog";
import { SaveImagesDialog } from "@app/ui/export/dialogs/SaveImagesDialog";
import { pageCommands } from "@app/ui/menus/commands/pageCommands";
import { RedactPagesDialog } from "@app/ui/page-content/redaction-panel/RedactPagesDialog";
import { PageListField } from "@app/ui/panels/side/pages/PageListField";
import { OcrDialog } from "@app/ui/text-tools/ocr/OcrDialog";
import { PageRangeField, usePageRangeText } from "@app/widgets/dialog-shell/PageRangeField";
import type { ReactNode } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { PrintDialog } from "./PrintDialog";
import { PageLabelsDialog } from "./page-labels/PageLabelsDialog";

const SETS = {
  plain: ["1", "2", "3", "4", "5", "6"],
  named: ["A-101", "A-102", "A-103", "A-104", "A-105", "A-106"],
  combined: ["1", "2", "3", "1", "2", "3"],
  "with front matter": ["i", "ii", "1", "2", "3", "4"],
  "with a plan of another office": ["1", "2", "2", "A-1", "5", "6"],
};

/** What "2-4" takes, as people are told beforehand. */
const BY_NUMBER = {
  plain: "3 sheets: 2 to 4",
  named: "3 sheets: A-102 to A-104",
  combined: "3 sheets: page 2 to page 4",
  "with front matter": "3 sheets: ii to 2 (page 4)",
  "with a plan of another office": "3 sheets: page 2 to page 4",
};
const BY_LABEL = { ...BY_NUMBER, "with front matter": "3 sheets: 2 (page 4) to 4 (page 6)" };

function PageRange() {
  return <PageRangeField label="Pages" range={usePageRangeText([1])} />;
}

function PageList() {
  return <PageListField labels={pagePanelStore.get().facts!.labels} disabled={false} ref={null} />;
}

const byRanges = () => page.getByRole("radio", { name: "Page ranges" }).click();
const fields: [name: string, view: ReactNode, field: string, told: typeof BY_LABEL, open?: () => Promise<unknown>][] = [
  ["crop, extract, insert and the like", <PageRange key="" />, "Pages", BY_LABEL],
  ["stamps", <BatesDialog key="" />, "Page range", BY_LABEL],
  ["print", <PrintDialog key="" />, "Pages to print", BY_LABEL],
  ["split", <SplitDialog key="" />, "Page ranges, one file each", BY_LABEL, byRanges],
  ["thumbnails", <PageList key="" />, "Multi-select pages", BY_NUMBER],
  ["pictures", <SaveImagesDialog key="" />, "Pages to save", BY_NUMBER],
  ["PostScript", <PostScriptDialog key="" />, "Pages to save", BY_NUMBER],
  ["OCR", <OcrDialog key="" />, "Range", BY_NUMBER],
  ["redaction", <RedactPagesDialog key="" />, "Page list", BY_NUMBER],
  ["scales", <ScaleOptions key="" />, "Pages", BY_NUMBER],
  ["symbols", <FindSimilarDialog key="" />, "Page range", BY_NUMBER],
];

const sheet = (number: number) => ({ number, width: 1, height: 1, label: "" });
const openSheets = () => {
  const { doc } = appStore.get();
  appStore.set({ doc: { ...doc, phase: "ready", pages: [1, 2, 3, 4, 5, 6].map(sheet) } });
  return () => appStore.set({ doc });
};

test("labels are offered for all pages, and then keep to the one that was chosen", async () => {
  const close = openSheets();
  pageCommands.labels.run([2]);
  expect(pagePanelStore.get().dialog?.pages).toEqual([1, 2, 3, 4, 5, 6]);
  pagePanelStore.set({ dialog: null, facts: { labels: SETS.plain } });
  // As it comes back once a box was drawn for page 2.
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  root.render(<PageLabelsDialog pages={[2]} />);
  await expect.element(page.getByLabelText("Pages", { exact: true })).toHaveValue("2");
  root.unmount();
  close();
});

test("who passes the field for pages with Tab still prints all", async () => {
  const close = openSheets();
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  root.render(<PrintDialog />);
  await expect.element(page.getByLabelText("All 6 pages")).toHaveFocus();
  await userEvent.keyboard("{Tab}{Tab}");
  await expect.element(page.getByLabelText("All 6 pages")).toBeChecked();
  await userEvent.click(page.getByLabelText("Pages to print"));
  await expect.element(page.getByLabelText("All 6 pages")).not.toBeChecked();
  root.unmount();
  close();
});

test.each(fields)("the field for %s tells which sheets it takes", async (_name, view, field, told, open) => {
  const close = openSheets();
  scaleScopeStore.set({ applyTo: "pages" });
  changeSettings({ scope: "pages" });
  ocrStore.set({ open: true, choice: "pages" });
  for (const [name, labels] of Object.entries(SETS)) {
    pagePanelStore.set({ facts: { labels } });
    const host = document.body.appendChild(document.createElement("div"));
    const root = createRoot(host);
    root.render(view);
    await vi.waitFor(() => expect(host.childElementCount).toBeGreaterThan(0));
    await open?.();
    await userEvent.fill(page.getByLabelText(field, { exact: true }), "2-4");
    await expect.element(page.getByText(/^\d+ sheets?: /)).toHaveTextContent(told[name as keyof typeof told]);
    if (name === "named") {
      await userEvent.fill(page.getByLabelText(field, { exact: true }), "a-103, A-105-A-106");
      await expect.element(page.getByText(/^\d+ sheets?: /)).toHaveTextContent("3 sheets: A-103, A-105 to A-106");
    }
    root.unmount();
    host.remove();
  }
  close();
});
