export { checkedState, pickOption, readChecked } from './checkable-group.ts';
export { Dropdown, fold, readAnswer, readOptions } from './dropdown.ts';
export { showsFileNode } from './file-inputs.page.js';
export { clearFilterIfPresent, readFilterValueNode } from './filter-input.ts';
export { attach, readFileName } from './hidden-file-input.ts';
export { readPhone } from './phone-input.ts';
export { isPlace, matchPlace, placeName, placeOfProfile, placeSearches } from './places.ts';
export { focusSelectNode, isNativeNode, readNativeNode, setNativeNode } from './select.page.js';
export { hasWords, MENU_TIMEOUT_MS, matchOption, POLL_INTERVAL_MS, poll, SELECT_ALL } from './select-common.ts';
