import './quick-loading.ts';

await import('./program.ts');
