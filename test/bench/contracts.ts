// Run alone: node test/bench/contracts.ts. Prints what the contract table costs at start and for each call.

// Loaded first, since the rest of the program needs them too.
await import('typebox');
await import('typebox/schema');
await import('../../src/shared/models/thinking-levels.ts'); // the first file pays for Node's type stripping

const start = performance.now();
const { capContracts, matchesSchema } = await import('../../src/shared/sdk/index.ts');
console.log(`load and build the table: ${(performance.now() - start).toFixed(1)} ms (limit 50)`);

const { args } = capContracts['harness.start'];
const value = {
  model: 'ai:openai:1/model',
  message: 'Summarise my notes of this week.',
  requestKey: '0f8fad5b-d9cb-469f-a165-70867728950e',
  profile: 'main',
};

console.log(`first check, which compiles: ${(time(1) / 1_000).toFixed(1)} ms`);
time(10_000);
console.log(`every later check: ${time(10_000).toFixed(2)} µs (limit 20)`);

function time(calls: number): number {
  const start = performance.now();
  for (let call = 0; call < calls; call++) matchesSchema(args, value);
  return ((performance.now() - start) * 1_000) / calls;
}
