import { useTheme } from "@app/state/theme/useTheme";
import type { RichTextRun } from "@quorvel/annotations/rich-text/runs/richTextRun";
import { runCssStyle } from "@quorvel/annotations/rich-text/runs/runCss";

/** A comment as it was written. */
export function CommentText({ runs }: { readonly runs: readonly RichTextRun[] }) {
  const { theme } = useTheme();
  return runs.map((run, place) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: runs have nothing but their place
    <span key={place} style={runCssStyle(run, theme)}>
      {run.text}
    </span>
  ));
}
