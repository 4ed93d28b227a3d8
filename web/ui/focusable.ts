export const FOCUSABLE =
  ':is(button, input, select, textarea):enabled, [href], [tabindex]:not([tabindex="-1"], :disabled)'
