const SINGLE_SELECT = 'select:not([multiple]):is(:not([size]), [size="1"])';

/** Styles for tabs below the Hub page: lists open within the page, and clicks open no native pickers. */
export const NON_ELEVATED_POPUP_SUPPRESSION_CSS = `
${SINGLE_SELECT} {
  appearance: base-select !important;
}
${SINGLE_SELECT}::picker(select) {
  appearance: base-select !important;
  background: Canvas !important;
  color: CanvasText !important;
}
input::-webkit-calendar-picker-indicator {
  display: none !important;
  pointer-events: none !important;
}
input[type="color" i] {
  pointer-events: none !important;
}
`;
