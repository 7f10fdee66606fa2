import { askForHome } from '#features/home/index.ts';

export const load = ({ params }) => askForHome(params.companyId);
