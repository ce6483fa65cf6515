/** Makes short sounds without audio files: a sliding tone that fades out, or a burst of noise. */

let audio;

const SOUNDS = {
  break: () => [noise(0.12, 900, 0.5), tone('square', 180, 60, 0.1, 0.12)],
  place: () => tone('triangle', 240, 130, 0.08, 0.5),
  jump: () => tone('square', 220, 520, 0.12, 0.1),
  land: () => [noise(0.08, 300, 0.6), tone('sine', 110, 50, 0.12, 0.6)],
  pick: () => tone('triangle', 660, 720, 0.04, 0.2),
};

/** Creates the audio context only now, because browsers allow no sound before the first click or key press. */
export function play(sound) {
  audio ??= new AudioContext();
  SOUNDS[sound]();
}

function tone(type, from, to, seconds, volume) {
  const source = audio.createOscillator();
  source.type = type;
  source.frequency.setValueAtTime(from, audio.currentTime);
  source.frequency.exponentialRampToValueAtTime(to, audio.currentTime + seconds);
  fadeOut(source, source, seconds, volume);
}

function noise(seconds, frequency, volume) {
  const buffer = audio.createBuffer(1, Math.ceil(audio.sampleRate * seconds), audio.sampleRate);
  const samples = buffer.getChannelData(0);
  for (let index = 0; index < samples.length; index += 1) samples[index] = Math.random() * 2 - 1;
  const source = Object.assign(audio.createBufferSource(), { buffer });
  const filter = audio.createBiquadFilter();
  filter.frequency.value = frequency;
  source.connect(filter);
  fadeOut(source, filter, seconds, volume);
}

function fadeOut(source, output, seconds, volume) {
  const loudness = audio.createGain();
  loudness.gain.setValueAtTime(volume, audio.currentTime);
  loudness.gain.exponentialRampToValueAtTime(0.001, audio.currentTime + seconds);
  output.connect(loudness).connect(audio.destination);
  source.start();
  source.stop(audio.currentTime + seconds);
}
