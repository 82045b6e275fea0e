import { isPlainObject } from "@quorvel/core/plainObject";
import { keptSetting, keptText, overDefaults } from "../keptSetting";

export interface HubProfile {
  readonly name: string;
  readonly email: string;
}

/** The name that the person chose for their markups; empty before. */
export const keptAuthor = keptText("quorvel-markup.author", (text) => text ?? "");

const readProfile = overDefaults<HubProfile>({ name: "", email: "" });

/** Who the person is for the session server. */
export const keptProfile = keptSetting<HubProfile>("quorvel-hub.profile", (stored) =>
  isPlainObject(stored) ? readProfile(stored) : { name: keptAuthor.get(), email: "" },
);
