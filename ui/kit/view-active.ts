import { createContext } from 'react';

/** Whether the enclosing view of an app is the one on screen. */
export const ViewActiveContext = createContext(true);
