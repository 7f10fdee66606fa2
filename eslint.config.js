import js from '@eslint/js';
import svelte from 'eslint-plugin-svelte';
import globals from 'globals';
import ts from 'typescript-eslint';
import { borders, tables, tokens } from './scripts/lint-borders.ts';

export default ts.config(
  { ignores: ['build/', 'data/', '.svelte-kit/', 'test-results/', 'node_modules/', '**/*.d.ts'] },
  js.configs.recommended,
  ts.configs.recommended,
  svelte.configs.recommended,
  {
    plugins: { velmora: { rules: { borders, tables, tokens } } },
    languageOptions: { globals: { ...globals.browser, ...globals.node } },
    rules: {
      'velmora/borders': 'error',
      'velmora/tables': 'error',
      'velmora/tokens': 'error',
      // The type checker knows better.
      'no-undef': 'off',
      // A plain map is right for what no screen watches.
      'svelte/prefer-svelte-reactivity': 'off',
      'no-empty': ['error', { allowEmptyCatch: true }],
      '@typescript-eslint/no-unused-vars': ['error', { argsIgnorePattern: '^_', varsIgnorePattern: '^_' }],
      // Addresses come from typed functions, which resolve them already.
      'svelte/no-navigation-without-resolve': 'off'
    }
  },
  {
    files: ['service/**'],
    ignores: ['service/drive/**'],
    rules: {
      'no-restricted-imports': [
        'error',
        {
          patterns: [
            {
              group: ['**/drive/rights.ts'],
              importNames: ['findPlace'],
              message: 'It asks for no rights: findNode does, and whereIs tells no names.'
            }
          ]
        }
      ]
    }
  },
  {
    files: ['**/*.svelte', '**/*.svelte.ts'],
    languageOptions: { parserOptions: { parser: ts.parser, extraFileExtensions: ['.svelte'] } }
  }
);
