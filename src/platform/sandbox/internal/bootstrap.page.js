// The loader of every sandbox: a module that follows the SDK for apps in one text.
{
  const host = __zivraBootstrap(); // works once, and no code of the app has run yet
  const { createAppClient, createScriptClient } = __zivraSdk;
  const port = { cap: zivra.cap, platform: zivra.platform };
  const { kind, entry, input, runId } = await host.initialization();
  try {
    const app = await import(entry);
    const abortion = new AbortController();
    let client;
    let cleanUp;
    host.onAbort(() => {
      abortion.abort();
      try {
        cleanUp?.();
      } finally {
        client?.dispose();
      }
    });
    if (kind === 'view') {
      if (typeof app.mount !== 'function') throw new TypeError('A view exports the function `mount`.');
      client = createAppClient(port);
      cleanUp = app.mount(document.getElementById('root'), client);
      if (typeof cleanUp !== 'function') throw new TypeError('`mount` returns a function that cleans up.');
      host.ready();
    } else {
      if (typeof app.default !== 'function') throw new TypeError('The default export of a script is a function.');
      host.ready();
      const context = { runId, signal: abortion.signal, reportProgress: host.progress };
      host.finish(await app.default(input, createScriptClient(port, context)));
    }
  } catch (error) {
    reportError(error);
    // A view fails here before it has read anything. What a script says may hold what it has read.
    host.failed(kind === 'view' ? reasonOf(error) : undefined);
  }

  function reasonOf(error) {
    try {
      return `${error}`.slice(0, 300);
    } catch {
      return undefined; // not everything that can be thrown has a text
    }
  }
}
