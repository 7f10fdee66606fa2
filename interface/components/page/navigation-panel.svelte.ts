/** On narrow windows the navigation lies over the page and opens by a button of the page's header. */
class NavigationPanel {
  readonly id = 'main-navigation';
  isOpen = $state(false);
  /** The page's own navigation stands beside the company's. */
  hasRail = $state(false);

  toggle = () => (this.isOpen = !this.isOpen);
  close = () => (this.isOpen = false);
}

export const navigationPanel = new NavigationPanel();
