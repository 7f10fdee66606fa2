/** Menus and dialogs hold the focus until they are gone; answers whether they went. */
export async function menusGone() {
  const patience = Date.now() + 2000;
  while (document.querySelector('[role=menu], [role=dialog]')) {
    if (Date.now() > patience) return false;
    await new Promise(requestAnimationFrame);
  }
  return true;
}
