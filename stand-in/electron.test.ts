import { fileURLToPath } from 'node:url';
import ts from 'typescript';
import { expect, test } from 'vitest';

const at = (path: string) => fileURLToPath(new URL(path, import.meta.url));

/** Compiles the host with the stand-in's types in the place of Electron's, so that each missing member shows. */
test('offers every part of Electron that the host uses', () => {
  const { config } = ts.readConfigFile(at('../tsconfig.json'), ts.sys.readFile);
  const { options } = ts.parseJsonConfigFileContent(config, ts.sys, at('..'));
  const compilerOptions = { ...options, noEmit: true, types: ['node', 'electron'] };
  const host = ts.createCompilerHost(compilerOptions);
  host.resolveModuleNameLiterals = (literals, file, redirected, settings) =>
    literals.map(({ text }) => {
      const { resolvedModule } = ts.resolveModuleName(text, file, settings, host, undefined, redirected);
      const isHostsElectron = resolvedModule?.resolvedFileName === at('../host/electron.ts');
      return {
        resolvedModule: isHostsElectron
          ? { ...resolvedModule, resolvedFileName: at('electron.ts') }
          : resolvedModule
      };
    });

  const program = ts.createProgram([at('../host/main.ts')], compilerOptions, host);
  const hostFiles = program.getSourceFiles().filter(({ fileName }) => fileName.startsWith(at('../host/')));
  const faults = hostFiles
    .flatMap((file) => program.getSemanticDiagnostics(file))
    .map(
      ({ file, messageText }) => `${file?.fileName}: ${ts.flattenDiagnosticMessageText(messageText, ' ')}`
    );
  expect(hostFiles.length).toBeGreaterThan(0);
  expect(faults).toEqual([]);
});
