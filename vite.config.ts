import adapter from '@sveltejs/adapter-static';
import { sveltekit } from '@sveltejs/kit/vite';
import { defineConfig } from 'vite';
import { contentSecurityPolicy } from './scripts/content-security-policy.ts';
import { axiosWithoutFetch } from './scripts/vite-axios.ts';
import { doors } from './scripts/vite-doors.ts';
import { icons } from './scripts/vite-icons.ts';
import { contractWithoutSchemas } from './scripts/vite-contract.ts';
import { quickFirstPage } from './scripts/vite-kit.ts';
import { messages } from './scripts/vite-messages.ts';
import { smallPdfEngine } from './scripts/vite-pdf-engine.ts';
import { weight } from './scripts/vite-weight.ts';
import { mendedWordEditor } from './scripts/vite-word-editor.ts';

// Where the hosted service answers; empty: the page asks the address it came from.
const apiUrl = process.env.VELMORA_API_URL ?? '';
const webSocketUrl = process.env.VELMORA_WS_URL ?? '';
// The public registers that the page asks itself; empty: the service's look-alikes.
const registers = {
  companies: process.env.VELMORA_COMPANY_REGISTER_URL ?? '',
  publicFunds: process.env.VELMORA_PUBLIC_FUNDS_URL ?? ''
};
const originsOf = (addresses: string[]) =>
  addresses.filter(Boolean).map((address) => new URL(address).origin);
const service = {
  target: `http://127.0.0.1:${process.env.VELMORA_SERVICE_PORT ?? '4810'}`,
  changeOrigin: false
};

export default defineConfig({
  plugins: [
    axiosWithoutFetch(),
    contractWithoutSchemas(),
    doors(),
    messages(),
    icons(),
    weight(['start', 'company']),
    smallPdfEngine(),
    mendedWordEditor(),
    quickFirstPage(),
    sveltekit({
      adapter: adapter({ pages: 'build', assets: 'build', fallback: 'index.html', precompress: true }),
      files: { src: 'interface', assets: 'interface/static' },
      paths: { relative: false },
      csp: {
        mode: 'hash',
        directives: contentSecurityPolicy(
          originsOf([apiUrl]),
          originsOf([...Object.values(registers), process.env.VITE_ANALYTICS_HOST ?? ''])
        )
      }
    })
  ],
  define: {
    __API_URL__: JSON.stringify(apiUrl),
    __WS_URL__: JSON.stringify(webSocketUrl),
    __REGISTERS__: JSON.stringify(registers)
  },
  build: {
    target: 'es2022',
    chunkSizeWarningLimit: 2000,
    rolldownOptions: {
      // A feature's door only opens: who takes one screen through it must not load all the others.
      treeshake: { moduleSideEffects: (id) => !/\/features\/[^/]+\/index\.ts$/.test(id) },
      output: {
        codeSplitting: {
          groups: [
            // The kit reads its settings from here while its other modules start: a chunk with them would be too early.
            { name: 'payload', test: /\/client\/payload\.js$|preload-helper/, priority: 9 },
            // On a slow line each file costs as much as 50 kB: what many pages share comes in few. A group takes along all
            // that its modules import, unless a group above has it. So chunks import only from those above them, and
            // modules start in their order.
            {
              name: 'start',
              test: /\/(routes\/(\+layout|\+error|login\/\+page)\.svelte|components\/layers\.svelte\.ts|kit\/src\/exports\/index\.js)$/,
              priority: 8
            },
            {
              name: 'dialogs',
              test: /\/((Modal|SearchBox|TextArea|RootDialogs)\.svelte|domain\/search-text\.ts)$/,
              priority: 7
            },
            { name: 'share', test: /\/PublicSharePage\.svelte$/, priority: 7 },
            // The company with its home, and what shows itself there.
            {
              name: 'company',
              test: /\/(company\/(\+layout|\[companyId=company\]\/\+page)|\(signed-in\)\/\+page|Guidance|ReceivedSharesAnnouncement)\.svelte$/,
              priority: 6
            },
            { name: 'icons', test: /virtual:icon/, priority: 5 },
            {
              name: 'rules',
              test: /\/(contract|domain)\/[\w-]+\.ts$/,
              minShareCount: 3,
              maxModuleSize: 6000,
              priority: 5
            },
            // The menus of the frame, which load once the page is drawn, and what fields need of the same.
            {
              name: 'floating',
              test: /\/(PopoverPanel|popper-layer-force-mount)\.svelte$/,
              priority: 4
            },
            {
              name: 'fields',
              test: /\/components\/(Menu|select\/(Select|Dropdown|SegmentedControl|OptionPicker))\.svelte$/,
              priority: 3
            },
            {
              name: 'lists',
              test: /\/components\/(table\/(DataTable|MoreRows|server-list|growing-list)|grid\/TileGrid|filter\/list-filter-controls|date\/DatePicker|SidePanel|Tabs)\.(svelte|svelte\.ts|ts)$/,
              priority: 2
            },
            {
              name: 'drive',
              test: /\/features\/drive\/(browser\/(DriveRail|DriveUploads|drive-context|dragging|file-icon)|sharing\/quick-info)\.(svelte|ts)$/,
              priority: 1
            },
            // What draws the first document that somebody opens.
            {
              name: 'documents',
              test: /\/features\/documents\/(PreviewDock|preview\/DocumentPreview)\.svelte$/,
              priority: 0
            }
          ]
        }
      }
    }
  },
  server: {
    proxy: { '/v1': service, '/outbox': service }
  }
});
