// The entries that this program adds to the dictionaries of PDF files. Other programs skip them. Never renamed: files hold
// them. Two stand where they are written: `OTHER_XFDF_KEY` in the catalog and `UNREAD_KEY` in damaged dictionaries.

/** In an annotation: the markup as this program wrote it, as the text of its XFDF element. It is the truth; the rest is for others. */
export const OWN_XFDF_KEY = "QuorvelXFDF";

/**
 * In an annotation: its rect and flags as they were written and a checksum of all that it said, which other programs leave
 * as it is when they change the annotation. By it the program knows its annotations again.
 */
export const WRITTEN_KEY = "QuorvelWritten";

/** In an annotation of this program: its appearance is still the one that another program gave it. */
export const OWN_APPEARANCE_KEY = "QuorvelOwnAP";

/** In an appearance: this program drew it. */
export const DRAWN_KEY = "QuorvelDrawn";

/** In a stamp's picture: the matrix that it had before it was turned with the stamp. */
export const UPRIGHT_KEY = "QuorvelUpright";

/** In an annotation: what its appearance shows beside the markup itself, a count's number or where the label stands. */
export const SHOWN_KEY = "QuorvelShown";

/** In an annotation: its flags as they are while its markup layer is shown; false where it has none. The layer is hidden. */
export const LAYER_HIDDEN_KEY = "QuorvelLayerHidden";

/** In a signature field: it is a seal. In a stamp: it is one that nobody has signed yet. */
export const SEAL_KEY = "QVSeal";

/** In a font: the standard face that this program wrote it for, by which it is found again. */
export const FACE_KEY = "QuorvelFace";
