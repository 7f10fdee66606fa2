/** Opens an in-app address without loading the application anew; done once its page is shown. */
export { goto as navigateTo } from '$app/navigation';
