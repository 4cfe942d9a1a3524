import { spawn } from 'node:child_process';

/**
 * The system's own error box, for the time without a window. It needs no engine, waits until the user has closed it
 * and never rejects. Title and text travel as arguments or in the environment, never inside a script.
 */
export async function showErrorBox(title: string, text: string): Promise<void> {
  process.stderr.write(`${title}\n${text}\n`);
  for (const [program, ...args] of programs(title, text)) {
    if (await run(program!, args, { ERROR_TITLE: title, ERROR_TEXT: text })) return;
  }
}

function programs(title: string, text: string): string[][] {
  switch (process.platform) {
    case 'darwin': {
      const script = `on run argv
        display dialog (item 2 of argv) with title (item 1 of argv) buttons {"OK"} default button 1 with icon stop
      end run`;
      return [['osascript', '-e', script, '--', title, text]];
    }
    case 'win32': {
      const script = `Add-Type -AssemblyName System.Windows.Forms
        [void][System.Windows.Forms.MessageBox]::Show($env:ERROR_TEXT, $env:ERROR_TITLE, 'OK', 'Error')`;
      return [['powershell', '-NoProfile', '-NonInteractive', '-Command', script]];
    }
    default:
      if (!process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) return [];
      return [
        ['zenity', '--error', '--no-markup', `--title=${title}`, `--text=${text}`],
        ['kdialog', `--title=${title}`, `--error=${text}`],
        ['xmessage', '-center', '-buttons', 'OK:0', '-default', 'OK', `${title}\n\n${text}`],
      ];
  }
}

/** True when the box was shown, whatever button closed it. */
function run(program: string, args: string[], env: Record<string, string>): Promise<boolean> {
  return new Promise((resolve) => {
    const child = spawn(program, args, { stdio: 'ignore', env: { ...process.env, ...env } });
    child.once('error', () => resolve(false));
    child.once('exit', (code) => resolve(code !== null && code <= 1));
  });
}
