// The viewer comes with the first document that it shows, and without the lists and forms of this feature.

export const loadAdviceViewer = () => import('./viewer/AdviceViewer.svelte').then((module) => module.default);
