/** The colours that the style panels offer. */
export const swatchColours: readonly string[] = [
  ...["#e02020", "#e0761b", "#ffcd45", "#2f8f4e", "#0f67e0", "#6a3fb5", "#000000"],
];

/** The texts that the stamp tool offers. */
export const stampStatuses: readonly string[] = [
  ...["Approved", "Approved as noted", "Revise and resubmit", "Rejected", "For information", "Checked", "Draft"],
  ...["Issued for construction", "Not for construction", "As built", "Superseded", "Void"],
];
