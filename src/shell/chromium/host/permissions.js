// What pages ask the user for goes to main, which grants or refuses it.
{
  const requests = new Map();
  let lastId = 0;

  host.answerPermission = (id, isGranted) => {
    const request = requests.get(id);
    requests.delete(id);
    if (isGranted) request.allow();
    else request.deny();
  };

  stage.addEventListener('permissionrequest', (event) => {
    event.preventDefault(); // it waits for main
    requests.set(++lastId, event.request);
    host.report('permissionRequested', lastId, event.target.id, event.permission, event.request.url ?? '');
  });
}
