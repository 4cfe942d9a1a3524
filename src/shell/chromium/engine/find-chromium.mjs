// Plain JavaScript, since the set-up script also calls it, on the machine's own Node.
import { accessSync, constants } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join, resolve } from 'node:path';

const NAMES = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome'];

/**
 * The user's own Chromium or Chrome: the one that `ZIVRA_CHROMIUM` names, else the first on the PATH or in the
 * usual places. Null when there is none.
 * @returns {string | null}
 */
export function findChromium(env = process.env, platform = process.platform) {
  const onPath = (/** @type {string} */ name) => (env.PATH ?? '').split(delimiter).map((folder) => join(folder, name));
  const setting = env.ZIVRA_CHROMIUM;
  const places = setting
    ? [...(/[\\/]/.test(setting) ? [setting] : onPath(setting))]
    : [...NAMES.flatMap(onPath), ...usualPlaces(env, platform)];
  const found = places.find(isProgram);
  return found ? resolve(found) : null;
}

/** @param {NodeJS.ProcessEnv} env @param {NodeJS.Platform} platform */
function usualPlaces(env, platform) {
  if (platform === 'darwin') {
    const programs = ['Chromium.app/Contents/MacOS/Chromium', 'Google Chrome.app/Contents/MacOS/Google Chrome'];
    return ['/Applications', join(homedir(), 'Applications')].flatMap((folder) =>
      programs.map((program) => join(folder, program)),
    );
  }
  if (platform === 'win32') {
    const programs = ['Chromium\\Application\\chrome.exe', 'Google\\Chrome\\Application\\chrome.exe'];
    return [env.LOCALAPPDATA, env.ProgramFiles, env['ProgramFiles(x86)']].flatMap((folder) =>
      folder ? programs.map((program) => join(folder, program)) : [],
    );
  }
  return ['/usr/bin/chromium', '/usr/lib/chromium/chromium', '/opt/google/chrome/chrome', '/snap/bin/chromium'];
}

/** @param {string} path */
function isProgram(path) {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
