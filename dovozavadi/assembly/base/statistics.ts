/**
 * Probabilities of t values and z values. A z value is a t value with infinite degrees of freedom.
 */

/** 1 - erf(x) for x of 0 and more. */
function complementaryError(x: f64): f64 {
  const scale = (2 / Math.sqrt(Math.PI)) * Math.exp(-x * x);
  if (x < 2) {
    let term = x;
    let sum = x;
    for (let n = 1; term > 1e-17 * sum; n++) {
      term *= (2 * x * x) / (2 * n + 1);
      sum += term;
    }
    return 1 - scale * sum;
  }
  let fraction = x;
  for (let half: f64 = 30; half > 0; half -= 0.5) fraction = x + half / fraction;
  return scale / 2 / fraction;
}

/** Logarithm of the gamma function, by Stirling's series from 15 on. */
function logGamma(x: f64): f64 {
  let shift: f64 = 0;
  while (x < 15) shift += Math.log(x++);
  const u = 1 / (x * x);
  const series = (1 - (u / 30) * (1 - ((2 * u) / 7) * (1 - (3 * u) / 4))) / (12 * x);
  return (x - 0.5) * Math.log(x) - x + Math.log(2 * Math.PI) / 2 + series - shift;
}

/** The continued fraction of the incomplete beta function, by Lentz's method. */
function betaFraction(x: f64, a: f64, b: f64): f64 {
  let c: f64 = 1;
  let d = 1 / (1 - ((a + b) * x) / (a + 1));
  let result = d;
  for (let n = 1; n < 1000; n++) {
    const even = a + 2 * n;
    const first = (n * (b - n) * x) / ((even - 1) * even);
    d = 1 / (1 + first * d);
    c = 1 + first / c;
    result *= d * c;
    const second = (-(a + n) * (a + b + n) * x) / (even * (even + 1));
    d = 1 / (1 + second * d);
    c = 1 + second / c;
    result *= d * c;
    if (Math.abs(d * c - 1) < 1e-16) break;
  }
  return result;
}

/** The regularised incomplete beta function. */
function betaShare(x: f64, a: f64, b: f64): f64 {
  const whole = logGamma(a) + logGamma(b) - logGamma(a + b);
  const factor = Math.exp(a * Math.log(x) + b * Math.log(1 - x) - whole);
  if (x < (a + 1) / (a + b + 2)) return (factor * betaFraction(x, a, b)) / a;
  return 1 - (factor * betaFraction(1 - x, b, a)) / b;
}

/** The probability of a value above `t` by chance. With an infinite `freedom`, `t` is a z value. */
export function upperTail(t: f64, freedom: f64): f64 {
  if (t < 0) return 1 - upperTail(-t, freedom);
  if (t === 0) return 0.5;
  if (freedom === Infinity) return complementaryError(t / Math.SQRT2) / 2;
  return betaShare(freedom / (freedom + t * t), freedom / 2, 0.5) / 2;
}

/** The inverse of `upperTail`: chance exceeds this value with the given probability. */
export function valueOfTail(probability: f64, freedom: f64): f64 {
  if (probability > 0.5) return -valueOfTail(1 - probability, freedom);
  if (probability <= 0) return Infinity;
  let low: f64 = 0;
  let high: f64 = 1;
  while (upperTail(high, freedom) > probability) high *= 2;
  while (true) {
    const middle = (low + high) / 2;
    if (middle <= low || middle >= high) return middle;
    if (upperTail(middle, freedom) > probability) low = middle;
    else high = middle;
  }
}
