// The entry point of `npm start`: runs the host against the chosen service, or against a demo service in this process.
import { createShell, runProgram } from '#rarezaz/main/startup/program.ts';
import { chooseCloudUrl } from './cloud-url.ts';

async function main(): Promise<void> {
  const shell = createShell();
  const userData = shell.getPath('userData');
  const baseUrl = await chooseCloudUrl(userData, process.env.KIVO_CLOUD_URL).catch(error => {
    console.error(error.message);
    return process.exit(2);
  });

  await runProgram(shell, async () => {
    if (baseUrl === undefined) return (await import('./run-demo.ts')).runDemo(userData);
    console.log(`Using the Kivo service at ${baseUrl}. Start with KIVO_CLOUD_URL=demo to go back to the demo service.`);
    return { baseUrl };
  });
}

// No top-level `await`: a lazily loaded chunk that imports from this one would wait for it for ever.
void main();
