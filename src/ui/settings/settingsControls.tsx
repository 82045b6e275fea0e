import type { IconName } from "@app/model/tool-registry/icons";
import { Button } from "@app/widgets/button/Button";
import { FileButton } from "@app/widgets/button/FileButton";
import { Form } from "@app/widgets/field/Form";
import { type ComponentProps, useState } from "react";

/** What a part of the settings last said. */
export interface SettingsMessage {
  readonly text: string;
  readonly isError?: boolean;
}

/** Its place stays when it says nothing, so that the message is read out when it comes. */
export function MessageLine({ message }: { readonly message: SettingsMessage | null }) {
  const isError = message?.isError === true;
  return (
    <p className={isError ? "message-line error" : "message-line"} role={isError ? "alert" : "status"}>
      {message?.text}
    </p>
  );
}

interface TextFileButtonProps {
  readonly word: string;
  readonly icon?: IconName;
  readonly help?: string;
  /** What the choice of a file is called. */
  readonly fileLabel: string;
  readonly maxBytes: number;
  /** Said of a larger file, which is not read. */
  readonly tooLarge: string;
  readonly onStart?: () => void;
  readonly onText: (text: string) => void;
  readonly onError: (sentence: string) => void;
}

/** Lets people pick a file that someone exported, and reads it. */
export function TextFileButton(props: TextFileButtonProps) {
  const read = async ([file]: readonly File[]) => {
    props.onStart?.();
    if (file.size > props.maxBytes) return props.onError(props.tooLarge);
    let text: string;
    try {
      text = await file.text();
    } catch {
      return props.onError("That file could not be read.");
    }
    props.onText(text);
  };
  return (
    <FileButton
      icon={props.icon}
      help={props.help}
      label={props.fileLabel}
      accept=".json,application/json"
      onPick={read}
    >
      {props.word}
    </FileButton>
  );
}

interface NewNameFormProps extends Pick<ComponentProps<"input">, "aria-label" | "placeholder" | "maxLength"> {
  readonly action: string;
  /** False when nothing was saved: what was typed stays. */
  readonly onSave: (name: string) => boolean;
}

/** Saves what is on screen under a name. */
export function NewNameForm({ action, onSave, ...field }: NewNameFormProps) {
  const [name, setName] = useState("");
  const save = () => {
    if (onSave(name)) setName("");
  };
  return (
    <Form className="buttons fill" onSubmit={save}>
      <input
        {...field}
        className="input fill"
        spellCheck={false}
        autoComplete="off"
        value={name}
        onChange={({ target }) => setName(target.value)}
      />
      <Button submits>{action}</Button>
    </Form>
  );
}
