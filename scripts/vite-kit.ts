import type { Plugin } from 'vite';

/** Neither is needed where nobody was yet: a new window has no focus to move on and starts at its top. */
const asked = [
  [
    'if (reset && document.activeElement',
    "if ((url.hash || nav.navigation.type !== 'enter') && reset && document.activeElement"
  ],
  [
    'if (nav.navigation.to) {\n\t\tnav.navigation.to.scroll',
    "if (nav.navigation.to && nav.navigation.type !== 'enter') {\n\t\tnav.navigation.to.scroll"
  ]
] as const;

/** Once a window's first page stands, the kit asks where the focus and the scrolling are: the browser lays it out twice. */
export function quickFirstPage(): Plugin {
  return {
    name: 'velmora-kit',
    applyToEnvironment: (environment) => environment.name === 'client' && !process.env.VITEST,
    transform: {
      filter: { id: /@sveltejs\/kit\/src\/runtime\/client\/client\.js$/ },
      handler(code) {
        if (asked.some(([question]) => code.split(question).length !== 2))
          this.error('The kit finishes its first page in another way now');
        return {
          code: asked.reduce((changed, [question, spared]) => changed.replace(question, spared), code),
          map: null
        };
      }
    }
  };
}
