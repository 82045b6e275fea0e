/*
 * Collects what a stream's operators refer to by name. The methods file a resource in a map and
 * give back its name, or for a graphics state the operator that sets it. Equal states share one
 * name, faces and standard fonts are filed under names of their own, and images and forms get a
 * new name at every call.
 */
import { clamp } from "@quorvel/core/geometry/numbers";
import type { EmbeddedFace } from "@quorvel/fonts/embedding/faces/embeddedFace";
import type { FontSpec } from "@quorvel/fonts/measuring/text-width/fontSpec";
import type { MarkupPicture } from "../../model/markupRecord";
import type { PathItem } from "../drawing-lists/drawingList";
import type { AppearanceResources, TextForm, TransparencyState } from "./appearance";
import { operator, pdfNumber } from "./operators";
import { standard14Name, standardResourceName } from "./standardFonts";

/** Names the resources of one stream as its operators come to need them. */
export class StreamResources implements AppearanceResources {
  readonly extGStates = new Map<string, TransparencyState>();
  readonly fonts = new Map<string, string>();
  readonly blankFonts = new Map<string, string>();
  readonly images = new Map<string, MarkupPicture>();
  readonly embeddedFonts = new Map<string, EmbeddedFace>();
  readonly forms = new Map<string, TextForm>();
  /** By opacity as written and blend. */
  private readonly stateNames = new Map<string, string>();

  /** The operator that sets opacity and blend; none for opaque, plain painting. */
  graphicsState(opacity: number, blend: PathItem["blend"]): string[] {
    // A state set earlier stays in force here, so callers have to end it with Q first.
    if (opacity >= 1 && blend === "normal") return [];
    // The key holds the rounded opacity, so 0.50001 and 0.50002 share one state.
    const key = `${pdfNumber(opacity)} ${blend}`;
    let name = this.stateNames.get(key);
    if (name === undefined) {
      name = `GS${this.extGStates.size}`;
      this.stateNames.set(key, name);
      this.extGStates.set(name, {
        opacity: clamp(opacity, 0, 1),
        blend: blend === "multiply" ? "Multiply" : "Normal",
      });
    }
    return [operator("gs", `/${name}`)];
  }

  addImage(image: MarkupPicture): string {
    const name = `Im${this.images.size}`;
    this.images.set(name, image);
    return name;
  }

  addForm(form: TextForm): string {
    const name = `Fm${this.forms.size}`;
    this.forms.set(name, form);
    return name;
  }

  addFace(face: EmbeddedFace): string {
    this.embeddedFonts.set(face.resourceName, face);
    return face.resourceName;
  }

  /** See `AppearanceResources` for blank ones. */
  addStandardFont(font: FontSpec, isBlank = false): string {
    // A family Foo in regular is filed as Foo for Helvetica; Foo in bold then finds that name
    // taken and becomes HeBo. Blank fonts get a suffix and their own map, so they take no name
    // from the others.
    const name = standardResourceName(font, this.fonts) + (isBlank ? "-Blank" : "");
    (isBlank ? this.blankFonts : this.fonts).set(name, standard14Name(font));
    return name;
  }
}
