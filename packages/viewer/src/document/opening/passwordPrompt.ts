import { INCORRECT_PASSWORD, type LoadingTask } from "../renderer/rendererLibrary";
import type { OpenDrawingOptions } from "./openingOptions";

/** The user didn't give the password that a drawing needs. */
export class PasswordCancelledError extends Error {
  override readonly name = "PasswordCancelledError";

  constructor() {
    super("The drawing needs a password");
  }
}

export interface PasswordQuestion {
  /** Fails when the user cancels; never answers otherwise. */
  readonly cancelled: Promise<never>;
  /** The password given last. */
  password: string | undefined;
}

/** Lets the renderer ask the user for passwords until one fits. Without `getPassword` a locked file just fails. */
export function promptForPassword(task: LoadingTask, { password, getPassword }: OpenDrawingOptions): PasswordQuestion {
  let cancel = () => {};
  const cancelled = new Promise<never>((_, reject) => {
    cancel = () => reject(new PasswordCancelledError());
  });
  const prompt: PasswordQuestion = { cancelled, password };
  if (!getPassword) return prompt;
  task.onPassword = async (answer, reason) => {
    const given = await askedPassword(getPassword, reason === INCORRECT_PASSWORD);
    if (typeof given !== "string") return cancel();
    prompt.password = given;
    answer(given);
  };
  return prompt;
}

async function askedPassword(
  getPassword: NonNullable<OpenDrawingOptions["getPassword"]>,
  incorrect: boolean,
): Promise<unknown> {
  try {
    return await getPassword({ incorrect });
  } catch {
    return null; // a prompt that fails counts as cancelled
  }
}
