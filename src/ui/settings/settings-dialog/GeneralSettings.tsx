/*
 * Makes up the General page from the author's name, the font of the text tools and the default PDF
 * row. Name and font are read from the app store and written back by commands, so this page holds
 * no state of its own. The PDF row may show nothing.
 */
import { setAuthorName } from "@app/commands/markup-and-view/markups";
import { setTextFont } from "@app/commands/tool-choice/chooseTool";
import { commonTextFont } from "@app/model/saved-tools/toolStyle";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { Choice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { TypedField } from "@app/widgets/field/TypedField";
import { DefaultPdfRow } from "./DefaultPdfRow";

export function GeneralSettings() {
  return (
    <>
      <AuthorField />
      <TextBoxFontField />
      <DefaultPdfRow />
    </>
  );
}

/**
 * The search index lists the same words and the dialog finds the setting by them, so both have to
 * change together.
 */
const AUTHOR_LABEL = "Your name on new markups and replies";

function AuthorField() {
  const author = useAppStore((state) => state.author);
  return (
    <Field label={AUTHOR_LABEL} hint="What you have made already stays under the name that it has.">
      <TypedField label={AUTHOR_LABEL} value={author} read={(text) => text} onCommit={setAuthorName} />
    </Field>
  );
}

const FONTS = [
  ...["Inter", "Helvetica", "Times", "Courier", "Roboto"],
  ...["Open Sans", "Caladea", "Carlito", "Roboto Mono"],
];
/**
 * The empty value stands for no common font, and no family in the list has it.
 */
const MIXED = { value: "", label: "Mixed" };

/** One font for all tools that write texts. */
function TextBoxFontField() {
  const font = useAppStore(({ toolStyles }) => commonTextFont(toolStyles));
  // A font from outside the list goes first, so that the choice can show the current value.
  const families = font && !FONTS.includes(font) ? [font, ...FONTS] : FONTS;
  const choices = families.map((family) => ({ value: family, label: family }));
  return (
    <Field
      label="Font for new text boxes"
      hint="Used by Free text, Callout and Cloud+ from now on. Text already on the sheet keeps its font."
    >
      <Choice
        label="Font for new text boxes"
        value={font ?? MIXED.value}
        choices={font ? choices : [MIXED, ...choices]}
        onChange={(family) => {
          // Choosing "Mixed" changes nothing.
          if (family) setTextFont(family);
        }}
      />
    </Field>
  );
}
