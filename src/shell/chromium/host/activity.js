// Whether the user is in this window. The page's own focus events tell it only while no view has the keyboard, but a
// scrollbar may look different in an inactive window, and so whatever lies beside it changes its size.
{
  const sensor = document.querySelector('#activity > *');
  let isActive = true;

  host.isActive = () => sensor.offsetWidth === 1;
  new ResizeObserver(() => {
    if (isActive === host.isActive()) return;
    isActive = !isActive;
    if (!isActive) host.closeMenu();
    host.report(isActive ? 'focus' : 'blur');
  }).observe(sensor);
}
